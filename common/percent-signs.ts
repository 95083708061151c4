/** A text without the percent signs of addresses, as people read it. Those that stand for no letters stay. */
export const withoutPercentSigns = (text: string): string =>
  text.replace(/(?:%[\da-f]{2})+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes);
    } catch {
      return bytes;
    }
  });
