/** What a user does to the page's controls, with the events that a browser sends. */

export const control = (id: string) => document.getElementById(id) as HTMLInputElement;

export function type(id: string, text: string) {
  const field = control(id);
  field.focus();
  field.value = text;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

export function leaveField(id: string) {
  const field = control(id);
  field.dispatchEvent(new Event('change', { bubbles: true }));
  field.blur();
}

export function chooseOption(id: string, value: string) {
  const select = control(id);
  select.value = value;
  for (const event of ['input', 'change']) select.dispatchEvent(new Event(event, { bubbles: true }));
}
