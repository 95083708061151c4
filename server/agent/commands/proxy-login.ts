import { inAnyEncoding } from '../../../common/redaction.ts';
import { loginOf } from '../../egress/connect.ts';
import { proxyAddress } from '../../egress/system-proxy.mjs';

/** The variables by which programs find the user's proxy. npm adds some, such as `npm_config_https_proxy`. */
const PROXY = /proxy$/i;
/** The length from which a password is hidden wherever it stands. A shorter one may be an ordinary word or number. */
const SHORTEST = 6;

/**
 * Hides the password of the user's proxy in what a command has printed. The variables keep it, since curl, git and pip
 * need it.
 */
export function withoutProxyPassword(text: string): string {
  const patterns = Object.entries(process.env).flatMap(([name, address = '']) => {
    const proxy = PROXY.test(name) ? URL.parse(proxyAddress(address)) : null;
    return proxy?.password ? patternsOf(proxy) : [];
  });
  return patterns.length > 0 ? text.replace(new RegExp(patterns.join('|'), 'gi'), '[已隐藏]') : text;
}

function patternsOf(proxy: URL): string[] {
  const login = loginOf(proxy);
  const password = login[1]!;
  const written = [password, proxy.password].map(inAnyEncoding).join('|');
  // `curl -v` shows the login as it is sent.
  const sent = inAnyEncoding(Buffer.from(login.join(':')).toString('base64'));
  return [password.length < SHORTEST ? `(?<=:)(?:${written})(?=@)` : written, sent];
}
