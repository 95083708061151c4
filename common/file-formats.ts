/** Which files are never text, by their names, and of which texts programs make them. */

/** A format that programs make of a text. */
interface Made {
  names: RegExp;
  ending: string;
  /** The ending of the text to begin with. */
  from: string;
  /** What the user can do with that text where no program makes the format. */
  use: string;
}

const MADE: Made[] = [
  {
    names: /\.(docx?|docm|dotx?|odt|rtf|wps|pages)$/i,
    ending: '.docx',
    from: '.html',
    use: '用户能用 Word 或 WPS 打开它，再另存为 .docx',
  },
  {
    names: /\.(xls[xmb]?|ods|et|numbers)$/i,
    ending: '.xlsx',
    from: '.csv',
    use: '用户能用 Excel 或 WPS 直接打开它',
  },
  { names: /\.(pp[st][xm]?|odp|dps)$/i, ending: '.pptx', from: '.html', use: '用户能用浏览器打开它' },
  { names: /\.pdf$/i, ending: '.pdf', from: '.html', use: '用户能用浏览器打开它，再打印成 PDF' },
];

const PICTURES = 'png|jpe?g|gif|webp|bmp|ico|tiff?|hei[cf]|avif|psd';
const RECORDINGS = 'mp[34]|m4a|wav|flac|ogg|aac|wma|mov|avi|mkv|wmv|webm';
const ARCHIVES = 'zip|rar|7z|tar|t?gz|bz2|xz|jar|apk|iso|dmg|epub|mobi|azw3';
const OTHERS = new RegExp(`\\.(${PICTURES}|${RECORDINGS}|${ARCHIVES}|exe|dll|msi)$`, 'i');

export const formatOf = (path: string): Made | undefined => MADE.find(({ names }) => names.test(path));

/** Whether files of this name are never text. */
export const isNeverText = (path: string): boolean => OTHERS.test(path) || formatOf(path) !== undefined;
