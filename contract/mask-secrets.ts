export const HIDDEN = '[已隐藏]';

/** Names whose value is a secret, whatever stands before them and however their words are joined. */
const NAME = [
  'secret(?:[\\s_-]?(?:access[\\s_-]?)?key)?',
  '(?:api|private)[\\s_-]?key',
  'access[\\s_-]?key(?:[\\s_-]?id)?',
  'token',
  'passw(?:or)?d',
  'pwd',
  'authorization',
  '密码|密钥|口令|令牌',
].join('|');

// A value in a JSON text, also when that text stands inside another one with its quotes escaped.
const JSON_VALUE = new RegExp(
  `((?<!\\\\)(\\\\*)"[^"\\\\]*(?:${NAME}|cookie)\\2"\\s*:\\s*\\2")[\\s\\S]*?(?:(?<!\\\\)\\2"|$)`,
  'gi',
);
// Quoted (perhaps as the argument of a function), quoted inside a JSON text, in brackets, or bare. A hidden value stays
// as it is, because many texts come here twice. Chinese words after a name are an explanation, not a value.
const VALUE = [
  `[\\w.]*\\(?(["'])(?:\\\\.|(?!\\2)[^\\\\])*(?:\\2|$)`,
  `(\\\\+["'])[\\s\\S]*?(?:\\3|$)`,
  `(?!\\[已隐藏\\])[[{][^\\]}]*[\\]}]?`,
  `(?!\\[已隐藏\\]|[\\u3400-\\u9fff])(?:(?:bearer|basic|digest|token)\\s+)?[^\\s,;}"'，；。]+`,
].join('|');
// A name with its value, a command line's option (perhaps in a list), what signs an address, and the way in which
// services repeat the key that they refuse.
const NAMED = [
  `(?:${NAME})["']?\\s*[:=：]\\s*`,
  `(?<![\\w-])--[\\w-]*(?:${NAME})(?:\\s+|\\\\*["']?,\\s*)(?!-)`,
  `[?&](?:key|[\\w-]*signature)=`,
  `(?:${NAME}|key|credentials?)\\s+provided\\s*[:：]\\s*`,
].join('|');
const NAMED_VALUE = new RegExp(`(${NAMED})(?:${VALUE})`, 'gi');
// Without a colon between name and value, only a text that looks like a key is hidden.
const TOLD_VALUE = new RegExp(
  `((?:${NAME})[\\s"'“‘（(是为]{0,3})(?<!\\w)(?=[\\w~+/=-]*\\d)(?=[\\w~+/=-]*[a-z])\\w[\\w~+/=-]{15,}`,
  'gi',
);
const COOKIE = /(cookie["']?\s*[:=：]\s*)(?!\s*["']?(?:\[已隐藏\]|[\u3400-\u9fff]))[^\r\n]+/gi;
const BEARER = /(bearer\s+)[\w.~+/=-]+/gi;
/** Keys that are known by their form. The code of a product may begin like one, but its long pieces are numbers. */
const BARE_KEY =
  /(?<![\w-])(?:sk-(?=[\w-]{0,200}?(?!\d{16})[A-Za-z0-9]{16})[\w-]+|eyJ[\w-]+\.[\w-]+(?:\.[\w-]+)?)/g;
const ADDRESS = /(:\/\/[^\s/:@]*:)[^\s/@]+(?:@[^\s/@"',;]+)*(?=@)/g;

/** Hides every secret in a text. All lines of the logs and all raw errors on screen go through here. */
export function maskSecrets(text: string): string {
  return text
    .replace(JSON_VALUE, `$1${HIDDEN}$2"`)
    .replace(COOKIE, `$1${HIDDEN}`)
    .replace(NAMED_VALUE, `$1$2$3${HIDDEN}$3$2`)
    .replace(TOLD_VALUE, `$1${HIDDEN}`)
    .replace(BEARER, `$1${HIDDEN}`)
    .replace(BARE_KEY, HIDDEN)
    .replace(ADDRESS, `$1${HIDDEN}`);
}
