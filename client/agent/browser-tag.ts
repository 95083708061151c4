/** What a browser tag such as "[操作:浏览器点击 3]" asks for. */
interface BrowserArgs {
  action: string;
  url?: string;
  ref?: string;
  text?: string;
}

/**
 * Compared with the whole rest of the tag in lower case, so entries must be lower case too. The
 * empty word makes a bare 浏览器 a snapshot.
 */
const WORDS: Readonly<Record<string, readonly string[]>> = {
  snapshot: ['', '看页面', '快照', '看看', '当前页面', 'snapshot'],
  close: ['关闭', '关掉', '收起', 'close'],
  press_enter: ['回车', '按回车', '提交', 'enter', 'submit'],
};

/**
 * Two groups, of which one matches: `[ 12 ]` fills the first and `3` the second, hence the `??`
 * where they are read.
 */
const NUMBER = String.raw`\s*(?:\[\s*(\d+)\s*\]|(\d+))\s*`;
const CLICK = new RegExp(`^(?:点击|点一下|点|click)${NUMBER}$`, 'i');
/**
 * The `s` flag lets the text run over several lines; only the first bar separates, so later ones
 * belong to the text.
 */
const TYPE = new RegExp(String.raw`^(?:输入|填写|打字|type)${NUMBER}[|｜]\s*(.*)$`, 'is');

/** Null when it can't be told. It never guesses. */
export function parseBrowserTag(tag: string): BrowserArgs | null {
  const text = tag.trim();
  // Has to precede the removal of the prefix, after which an empty rest means a snapshot.
  if (!text) return null;
  const rest = text.replace(/^(?:浏览器|网页|打开网址)\s*[:：]?\s*/, '').trim();
  const action = Object.keys(WORDS).find((each) => WORDS[each]!.includes(rest.toLowerCase()));
  if (action) return { action };
  const click = CLICK.exec(rest);
  if (click) return { action: 'click', ref: click[1] ?? click[2] };
  const type = TYPE.exec(rest);
  if (type) return { action: 'type', ref: type[1] ?? type[2], text: type[3] };
  const url = addressIn(rest.replace(/^(?:打开|访问|去|goto|open)\s*/, ''));
  return url ? { action: 'goto', url } : null;
}

/** Also without its scheme, unless it is rather a sentence. */
function addressIn(text: string): string | null {
  if (/^https?:\/\//i.test(text)) return text;
  const address = `https://${text}`;
  // A blank marks a sentence. `javascript:alert(1.5)` fails to parse, as what follows the colon is
  // no port.
  if (/\s/.test(text) || !text.includes('.') || !URL.canParse(address)) return null;
  const { hostname, href } = new URL(address);
  // Checks the parsed host, since the dot may have stood in the path: `a/b.c` gives the host `a`
  // and so null.
  return hostname.includes('.') && hostname.length > 3 ? href : null;
}
