import { each } from '../program.ts';

/**
 * Types that are made from a text without any effect. Others have constructors that open files or reach other computers,
 * and a cast runs these.
 */
const TYPES = new Set(
  (
    'sbyte byte int16 uint16 int int32 uint32 int64 uint64 long short float single double decimal bigint ' +
    'numerics.biginteger string bool boolean char datetime datetimeoffset timespan version guid uri xml xml.xmldocument ' +
    'pscustomobject cultureinfo globalization.cultureinfo void regex ipaddress net.ipaddress dayofweek consolecolor ' +
    'array object hashtable ordered collections.hashtable collections.arraylist ' +
    'collections.generic.list collections.generic.hashset'
  ).split(' '),
);

export const isPlainType = (name: string) => TYPES.has(plainName(name).replace(/\[\]$/, ''));

/** A type's name as the lists have it. `List[string]` is a list, but others make all that they are given into their type. */
const plainName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/^system\./, '')
    .replace(/\[([\w.]+)\]$/, (all, item: string) => (isPlainType(item) ? '' : all));

/** Types of which all that belongs to the type itself only calculates, or tells of the computer. */
const HARMLESS = new RegExp(
  '^(math|bitconverter|char|guid|string|datetime|datetimeoffset|timespan|timezoneinfo|u?int(16|32|64)?|long|double|' +
    'decimal|single|float|byte|bigint|numerics\\.biginteger|windows\\.forms\\.(systeminformation|screen)|' +
    'drawing\\.(color|brushes|pens|fontstyle|graphicsunit|rotatefliptype|drawing2d\\.\\w+|imaging\\.(\\w+format|encoder|imagecodecinfo)))$',
);

/** What else belongs to a type itself, and has no effect but its value. */
const STATIC: Record<string, string> = {
  regex: 'match matches ismatch replace split escape unescape',
  convert:
    'tostring toint16 toint32 toint64 todouble todecimal toboolean tobyte tochar todatetime tobase64string ' +
    'frombase64string tohexstring fromhexstring',
  'io.path':
    'getextension getfilename getfilenamewithoutextension getdirectoryname gettemppath combine changeextension hasextension ' +
    'getinvalidfilenamechars directoryseparatorchar',
  'io.driveinfo': 'getdrives new',
  'io.fileattributes': 'hidden readonly system directory archive reparsepoint',
  'text.encoding': 'utf8 unicode ascii default getencoding',
  environment:
    'machinename username userdomainname osversion version processorcount is64bitoperatingsystem is64bitprocess ' +
    'tickcount tickcount64 systemdirectory newline currentdirectory getfolderpath',
  ...each('cultureinfo globalization.cultureinfo', 'currentculture currentuiculture invariantculture getcultureinfo'),
  ...each(
    'security.cryptography.md5 security.cryptography.sha1 security.cryptography.sha256 security.cryptography.sha512 ' +
      'security.cryptography.randomnumbergenerator',
    'create',
  ),
  ...each(
    'random collections.arraylist collections.generic.list collections.generic.hashset collections.queue ' +
      'collections.stack text.stringbuilder text.utf8encoding ' +
      'diagnostics.stopwatch globalization.gregoriancalendar globalization.chineselunisolarcalendar ' +
      'drawing.point drawing.font drawing.solidbrush drawing.pen ' +
      'drawing.imaging.encoderparameter ' +
      'drawing.text.installedfontcollection',
    'new startnew',
  ),
  array: 'indexof reverse sort',
  uri: 'escapedatastring unescapedatastring',
  ...each('net.webutility web.httputility', 'urlencode urldecode htmlencode htmldecode'),
  'web.security.membership': 'generatepassword',
  'microsoft.visualbasic.strings': 'strconv',
  console: 'beep',
  'drawing.graphics': 'fromimage',
  'drawing.fontfamily': 'families',
  'windows.forms.inputlanguage': 'installedinputlanguages currentinputlanguage',
};

/** Whether `[type]::member` has no effect but its value. */
export function isPlainStatic(type: string, member: string): boolean {
  const name = plainName(type);
  if (HARMLESS.test(name)) return true;
  return Object.hasOwn(STATIC, name) && STATIC[name]!.split(' ').includes(member.toLowerCase());
}

/** Methods that change nothing but the object itself, whatever that is. */
const METHODS = new Set(
  (
    'tostring toupper tolower toupperinvariant tolowerinvariant trim trimstart trimend substring startswith endswith ' +
    'padleft padright indexof lastindexof indexofany equals compareto tochararray ' +
    'addyears addmonths adddays addhours addminutes addseconds addmilliseconds subtract touniversaltime tolocaltime ' +
    'toshortdatestring tolongdatestring toshorttimestring tolongtimestring tounixtimeseconds tofiletime tooadate ' +
    'getenumerator getlength getupperbound containskey containsvalue toarray getbytes getstring getbytecount ' +
    'match matches ismatch next nextdouble computehash ' +
    'dispose getyear getmonth getdayofmonth getdayofyear getdayofweek getleapmonth isleapyear isleapmonth getsexagenaryyear ' +
    'getcelestialstem getterrestrialbranch getdaysinmonth getweekofyear todatetime ' +
    'totitlecase getdayname getmonthname read getelementsbytagname selectnodes selectsinglenode getpropertyitem readline readtoend close ' +
    'items extendedproperty getdetailsof'
  ).split(' '),
);

/** The same on texts. On a file, `Replace` overwrites another one. */
const TEXT_METHODS = new Set(['replace', 'split', 'contains', 'insert', 'remove']);

/**
 * The same on lists and tables that belong to the command. What a list doesn't have itself, such as `Stop`, would be called
 * on each of its items.
 */
const TABLE_METHODS = new Set(
  (
    'add addrange append appendline insert remove removeat clear contains enqueue dequeue push pop peek ' +
    'drawimage drawstring fillrectangle drawrectangle'
  ).split(' '),
);

const PICTURE_METHODS = new Set('getpixel rotateflip save'.split(' '));

export function isPlainMethod(name: string, owner: 'text' | 'table' | 'picture' | 'other'): boolean {
  const plain = name.toLowerCase();
  const more = { text: TEXT_METHODS, table: TABLE_METHODS, picture: PICTURE_METHODS, other: undefined }[owner];
  return METHODS.has(plain) || more?.has(plain) === true;
}

/** Whether all that a method ever gives are texts. */
export const isTextMethod = (name: string) =>
  /^(to\w*string|to(upper|lower)(invariant)?|trim(start|end)?|substring|replace|split|insert|remove|pad(left|right))$/i.test(
    name,
  );

/** Properties that may do harm. */
const RISKY = new Set(
  // These lead to a type. Compared with a text, that looks for a type of this name, and may load the library that the
  // text names.
  (
    'targetsite ast typeid typespecified mycommand referencedcommand resolvedcommand implementingassembly ' +
    'implementingtype declaringtype reflectedtype propertytype parametertype fieldtype elementtype returntype basetype ' +
    'underlyingsystemtype statictype outputtype ' +
    // These tell of all that an object has, or have it pass for another.
    'psobject psbase psadapted psextended members typenames pstypenames ' +
    // These show with which arguments and variables programs were started.
    'commandline startinfo environmentvariables ' +
    // These may lead to folders on other computers.
    'getfolder getlink'
  ).split(' '),
);

export const isRisky = (property: string) => RISKY.has(property.toLowerCase());
