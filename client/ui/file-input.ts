/** Calls `onFile` for each file that the user chooses, even for the same one again. */
export function onFileChosen(input: HTMLInputElement, onFile: (file: File) => void) {
  input.addEventListener('change', () => {
    const file = input.files?.[0];
    input.value = '';
    if (file) onFile(file);
  });
}
