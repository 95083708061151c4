/** How long the file stays available. Some browsers begin to read it only a while after the click. */
const KEPT_MS = 10_000;

/** Saves a file where the browser puts downloads. */
export function saveFile(content: Blob, name: string) {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(link.href), KEPT_MS);
}
