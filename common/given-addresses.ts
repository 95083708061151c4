/** What may follow the host in a text, up to the end of the address. */
const ADDRESS_END = /[\s"'`<>|\\，。；、！？）】」》]|$/;

/** The addresses with this host that stand in a text, each from the host on. */
export function addressesWith(host: string, text: string): string[] {
  // As JSON and web pages write it.
  const source = text.replaceAll('\\/', '/').replaceAll('&amp;', '&');
  const lower = source.toLowerCase();
  const found: string[] = [];
  for (let at = lower.indexOf(host); at >= 0; at = lower.indexOf(host, at + host.length)) {
    // Part of a longer name is another host.
    const before = lower.slice(Math.max(0, at - 5), at);
    if (/[\w-]/.test(lower[at + host.length] ?? '') || /[\w.-]$/.test(before.replace(/www\.$/, ''))) continue;
    found.push(source.slice(at).split(ADDRESS_END, 1)[0]!);
  }
  return found;
}
