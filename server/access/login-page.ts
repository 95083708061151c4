/*
 * Renders the login page as a single HTML document from three values and keeps no state. The
 * styles are inline and the form works without a script; only the icon is loaded by URL, so it has
 * to be served before login as well. The browser posts the form to `/login`, whose handler reads a
 * field named `password`, so that name must stay the same on both sides. Hono's `html` escapes
 * plain strings such as `note` and `file`, but takes nested `html` results as markup, which is why
 * the optional attributes and the paragraph are tagged themselves.
 */
import { html } from 'hono/html';

/**
 * `showLogin` in the routes fills this in. An empty `note` drops both the paragraph and the
 * `aria-describedby` that points to it, so the two must stay under the same condition. `isRefused`
 * only sets `aria-invalid`, which gives the field its red border. It can't be derived from `note`:
 * a browser that didn't keep the cookie gets a note with status 200 and an unmarked field, while a
 * 401 with a note gets both. `file` directly follows a Chinese verb in the help text, so a caller
 * that passes a path puts a space before it, and one that passes Chinese words doesn't.
 */
interface LoginPage {
  /** What was wrong with the last try; empty before the first one. */
  note: string;
  /** Whether the note is about the password. */
  isRefused: boolean;
  /** Deleting it resets the password. */
  file: string;
}

/**
 * The page for users who aren't logged in, who can't load the built page or its scripts yet. The hidden field is the name
 * under which browsers keep the password, here as in the settings.
 */
export const loginPage = ({ note, isRefused, file }: LoginPage) =>
  html`<!doctype html>
    <html lang="zh-CN">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <meta name="color-scheme" content="light dark" />
        <title>登录 · 欧丝翠</title>
        <link rel="icon" type="image/png" href="/icons/icon-192.png" />
        <style>
          :root {
            --bg: #f4eee1;
            --panel: #f8f3e8;
            --input: #fffcf5;
            --text: #241f18;
            --text-2: #635844;
            --edge: #8f7e5a;
            --accent: #8a6a1f;
            --accent-strong: #7a5312;
            --accent-contrast: #fff9ec;
            --accent-border: rgba(154, 108, 26, 0.34);
            --danger: #a03b29;
            --shadow: 0 2px 6px rgba(46, 34, 10, 0.1), 0 18px 48px rgba(46, 34, 10, 0.2);
          }
          @media (prefers-color-scheme: dark) {
            :root {
              --bg: #0b0e15;
              --panel: #10141e;
              --input: #0e121b;
              --text: #f0e8d8;
              --text-2: #b6ac98;
              --edge: rgba(240, 232, 216, 0.42);
              --accent: #d3b36a;
              --accent-strong: #e0c27c;
              --accent-contrast: #1b1407;
              --accent-border: rgba(211, 179, 106, 0.24);
              --danger: #d9796f;
              --shadow: 0 2px 8px rgba(0, 0, 0, 0.5), 0 24px 64px rgba(0, 0, 0, 0.62);
            }
          }
          * {
            box-sizing: border-box;
            margin: 0;
          }
          body {
            display: grid;
            place-items: center;
            min-height: 100vh;
            min-height: 100dvh;
            padding: 16px;
            background: var(--bg);
            color: var(--text);
            font:
              0.875rem/1.55 'PingFang SC',
              'HarmonyOS Sans SC',
              'MiSans',
              'Microsoft YaHei',
              'Noto Sans SC',
              'Noto Sans CJK SC',
              system-ui,
              sans-serif;
          }
          main {
            position: relative;
            width: 100%;
            max-width: 380px;
            padding: 36px 32px 28px;
            border-radius: 18px;
            background: var(--panel);
            box-shadow: var(--shadow);
          }
          main::before {
            content: '';
            position: absolute;
            inset: 6px;
            border: 1px solid var(--accent-border);
            border-radius: 12px;
            pointer-events: none;
          }
          img {
            display: block;
            width: 64px;
            height: 64px;
            margin: 0 auto 14px;
            border-radius: 50%;
          }
          h1 {
            font:
              600 1.375rem/1.35 'Source Han Serif SC',
              'Noto Serif SC',
              'Noto Serif CJK SC',
              'Songti SC',
              STZhongsong,
              serif;
            letter-spacing: 0.04em;
            text-align: center;
          }
          label {
            display: block;
            margin: 24px 0 6px;
            font-size: 0.8125rem;
            font-weight: 600;
          }
          input,
          button {
            width: 100%;
            height: 44px;
            border-radius: 8px;
            font: inherit;
          }
          input {
            padding: 0 12px;
            border: 1px solid var(--edge);
            background: var(--input);
            color: var(--text);
            font-size: max(16px, 1rem);
          }
          input[aria-invalid] {
            border-color: var(--danger);
          }
          button {
            margin-top: 16px;
            border: 0;
            background: var(--accent-strong);
            color: var(--accent-contrast);
            font-weight: 600;
            cursor: pointer;
          }
          :focus-visible {
            outline: 2px solid var(--accent);
            outline-offset: 2px;
          }
          [role='alert'] {
            margin-top: 8px;
            font-size: 0.8125rem;
            color: var(--danger);
          }
          details {
            margin-top: 20px;
            font-size: 0.8125rem;
            color: var(--text-2);
            overflow-wrap: anywhere;
          }
          summary {
            width: max-content;
            margin: 0 auto;
            padding: 4px 8px;
            cursor: pointer;
          }
        </style>
      </head>
      <body>
        <main>
          <img src="/icons/icon-192.png" alt="" />
          <h1>欧丝翠</h1>
          <form method="post" action="/login">
            <input autocomplete="username" value="欧丝翠" hidden />
            <label for="password">访问密码</label>
            <input
              id="password"
              name="password"
              type="password"
              autocomplete="current-password"
              required
              autofocus
              ${isRefused ? html`aria-invalid="true"` : ''}
              ${note ? html`aria-describedby="note"` : ''}
            />
            ${note ? html`<p id="note" role="alert">${note}</p>` : ''}
            <button>进入</button>
          </form>
          <details>
            <summary>忘记密码？</summary>
            <p>在运行本服务的电脑上停下服务，删掉${file}，再重新启动。对话和设置都会留着，访问密码可以重新设置。</p>
          </details>
        </main>
      </body>
    </html>`;
