/** Calls `take` for each chosen file, also when the user chooses the same one again. */
export function onFileChosen(input: HTMLInputElement, take: (file: File) => void) {
  input.addEventListener('change', () => {
    const file = input.files?.[0];
    input.value = '';
    if (file) take(file);
  });
}
