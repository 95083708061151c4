/** The message of whatever was thrown, even of what is no error or can't be made a text. */
export function thrownMessage(thrown: unknown): string {
  try {
    const told = (thrown as Error | null | undefined)?.message || thrown || '未知错误';
    const text = String(told);
    return text === '[object Object]' ? JSON.stringify(told) : text;
  } catch {
    return '未知错误';
  }
}
