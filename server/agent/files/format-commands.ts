/** Commands by which programs of this computer read, change and make files that aren't text. */
import { dirname, extname, join } from 'node:path';
import { findProgram } from '../../programs/environment.ts';
import { inSystem32, outputOf } from '../../programs/system.ts';

const isWindows = process.platform === 'win32';

/** A text in quotes. PowerShell takes the quotation marks of printed texts for plain ones. */
const quoted = (text: string) => `'${isWindows ? text.replaceAll(/['‘’‚‛]/g, '$&$&') : text.replaceAll("'", `'\\''`)}'`;

/** How the shell calls a program, which may lie in a folder of its own. */
function callOf(name: string, folder = ''): string | undefined {
  const names = [name, `${name}.exe`];
  if (findProgram(names)) return name;
  const program = findProgram(names, folder);
  return program && (isWindows ? `& ${quoted(program)}` : quoted(program));
}

const { ProgramFiles = '', 'ProgramFiles(x86)': ProgramFiles32 = '' } = process.env;

/** On Windows, a shell waits only for the file with this ending. */
const libreOffice = () =>
  isWindows
    ? callOf('soffice.com', join(ProgramFiles, 'LibreOffice/program'))
    : callOf('soffice', '/Applications/LibreOffice.app/Contents/MacOS');

/** What LibreOffice has to be told: otherwise a page stays a page, and a table is read in a Western code page. */
const CONVERSIONS: Record<string, string> = {
  '.docx': `'docx:MS Word 2007 XML'`,
  '.xlsx': `xlsx '--infilter=CSV:44,34,76'`,
  '.pdf': 'pdf',
};

/** A file for each sheet, in UTF-8. */
const ALL_SHEETS = `'csv:Text - txt - csv (StarCalc):44,34,76,1,,0,false,true,false,false,false,-1'`;

/** Whether Word or Excel is there. WPS usually answers to their names, too. */
const isRegistered = async (application: string) =>
  isWindows && (await outputOf(inSystem32('reg.exe'), 'query', `HKCR\\${application}`)) !== '';

const inOffice = (application: string, steps: string) =>
  `$a = New-Object -ComObject ${application}; $a.DisplayAlerts = 0; try { $a.${steps} } finally { $a.Quit() }`;

/** A command that makes `target` of a text; undefined if no program for it is found. */
export async function commandToMake(target: string, source: string): Promise<string | undefined> {
  const [from, to, ending] = [quoted(source), quoted(target), extname(target)];
  if (ending === '.docx' && (await isRegistered('Word.Application')))
    return inOffice('Word.Application', `Documents.Open(${from}).SaveAs2([ref]${to}, [ref]16)`);
  if (ending === '.xlsx' && (await isRegistered('Excel.Application')))
    return inOffice('Excel.Application', `Workbooks.Open(${from}).SaveAs(${to}, 51)`);

  const conversion = CONVERSIONS[ending];
  const office = conversion && libreOffice();
  if (office) return `${office} --headless --convert-to ${conversion} --outdir ${quoted(dirname(target))} ${from}`;
  const edge = ending === '.pdf' && isWindows && callOf('msedge', join(ProgramFiles32, 'Microsoft/Edge/Application'));
  if (edge) return `${edge} --headless --no-pdf-header-footer ${quoted(`--print-to-pdf=${target}`)} ${from} | Out-Null`;
  const pandoc = /docx|pptx/.test(ending) && callOf('pandoc');
  if (pandoc) return `${pandoc} ${from} -o ${to}`;
  if (ending === '.docx' && process.platform === 'darwin')
    return `textutil -convert docx -inputencoding UTF-8 -output ${to} ${from}`;
  return undefined;
}

/** Where an office document has its texts: it is an archive. */
const TEXTS: Record<string, string> = {
  '.docx': 'word/document.xml',
  '.xlsx': 'xl/sharedStrings.xml',
  '.pptx': 'ppt/slides/slide*.xml',
  '.odt': 'content.xml',
};

const OPEN_ARCHIVE =
  'Add-Type -AssemblyName System.IO.Compression, System.IO.Compression.FileSystem; $z = [IO.Compression.ZipFile]::Open';

/** A command that prints what a document of an older format says. */
export async function commandToRead(path: string): Promise<string | undefined> {
  const [file, ending] = [quoted(path), extname(path).toLowerCase()];
  const office = libreOffice();
  if (/^\.xlsb?$/.test(ending) && office) {
    const convert = `${office} --headless --convert-to ${ALL_SHEETS} --outdir`;
    return isWindows
      ? `$d = "$env:TEMP\\$(New-Guid)"; ${convert} $d ${file} | Out-Null; Get-ChildItem $d | % { $_.Name; Get-Content -LiteralPath $_.FullName }`
      : `d=$(mktemp -d) && ${convert} "$d" ${file} >/dev/null && tail -n +1 "$d"/*`;
  }
  if (!/^\.(doc|rtf|wps)$/.test(ending)) return undefined;
  if (await isRegistered('Word.Application'))
    return inOffice('Word.Application', `Documents.Open(${file}, $false, $true).Content.Text`);
  if (process.platform === 'darwin') return `textutil -convert txt -stdout ${file}`;
  return office && `${office} --headless --cat ${file}`;
}

/**
 * A command that changes words in an office document, and leaves all else as it is: 旧 and 新 stand for these words. In a
 * table, they are all that a cell says: a grade may also stand in the middle of a telephone number.
 */
export function commandToChange(path: string): string | undefined {
  const [file, texts] = [quoted(path), TEXTS[extname(path).toLowerCase()]];
  if (!texts) return undefined;
  const [before, after] = extname(path).toLowerCase() === '.xlsx' ? ['>旧<', '>新<'] : ['旧', '新'];
  if (isWindows)
    return `${OPEN_ARCHIVE}(${file}, 'Update'); foreach ($e in $z.Entries | ? FullName -like '${texts}') { $s = $e.Open(); $b = [Text.Encoding]::UTF8.GetBytes((New-Object IO.StreamReader $s).ReadToEnd().Replace('${before}', '${after}')); $s.SetLength(0); $s.Write($b, 0, $b.Length); $s.Close() }; $z.Dispose()`;
  const canChange = callOf('unzip') && callOf('zip');
  return (
    canChange &&
    `cd "$(mktemp -d)" && unzip -q ${file} '${texts}' && sed -i.old 's/${before}/${after}/g' ${texts} && zip -q ${file} ${texts}`
  );
}
