/** Controls for what can go wrong around the app. */
import { html, render } from 'lit-html';
import { callShell } from '../call.ts';
import type { Faults } from '../contract.ts';
import { changed, records } from './records.ts';

/**
 * Labels for the user, each with the name of the call under which its fault is stored in
 * `faults.calls`.
 */
const CALLS = {
  操作手机: 'OstrelDevice.exec',
  查询操作方式: 'OstrelDevice.status',
  请求模型: 'ByokHttp.post',
  读取密钥: 'ByokSecrets.getSecret',
  启动服务: 'OstrelNode.start',
  读取文件: 'OstrelFiles.readFile',
  写入文件: 'OstrelFiles.writeFile',
  重命名文件: 'OstrelFiles.rename',
  另存文件: 'OstrelExport.beginBinary',
};
/**
 * Milliseconds, except null, which stands for a server that doesn't come at all. The values are
 * compared with `===` to mark the active button, so null and 0 stay distinct.
 */
const DELAYS = { 马上: 0, '5 秒后': 5000, '30 秒后': 30_000, 不来: null };

/**
 * Draws the controls into `box`. The shell holds the faults and `faults` is only a copy for
 * drawing: a choice goes out through `set`, is read back, and then drawn.
 */
export function showTrials(box: HTMLElement, startApp: () => void) {
  let faults: Faults = { serverDelay: 0, pluginDelays: {}, calls: {} };
  const set = async (changes: Partial<Faults>) => {
    await callShell('Simulation', 'setFaults', changes);
    // Reading back after the change makes the controls show what the shell really holds, not what
    // was asked for.
    await read();
  };
  const read = async () => {
    faults = await callShell('Simulation', 'getFaults');
    draw();
  };

  // The server runs inside the app.
  const restart = async () => {
    // Awaited, so that the app starts only once the call to end the old server has returned.
    await callShell('Simulation', 'killServer');
    startApp();
  };

  const receiveMessage = () => {
    // Appended at the end, where the step that reads messages looks for the latest. `changed()`
    // then stores the records and tells the listeners.
    records.messages.push({ contact: '王师傅', isMine: false, text: '我到楼下了。', at: Date.now() });
    changed();
  };

  // Safe to repeat, as lit-html updates the same box in place. Picking the normal state removes a
  // call's entry from the map, and the whole map is sent, so faults of other calls are kept.
  const draw = () =>
    render(
      html`
        <h2>试试看</h2>
        <p>服务在启动后多久能用</p>
        <div class="choices">
          ${Object.entries(DELAYS).map(
            ([label, serverDelay]) => html`
              <button aria-pressed=${faults.serverDelay === serverDelay} @click=${() => set({ serverDelay })}>
                ${label}
              </button>
            `,
          )}
        </div>
        <div class="choices">
          <button @click=${() => callShell('Simulation', 'killServer')}>服务现在断开</button>
          <button @click=${restart}>重启应用</button>
          <button @click=${() => callShell('Simulation', 'loseSecrets')}>密钥读不出来</button>
          <button @click=${receiveMessage}>收到一条短信</button>
        </div>
        <p>手机的能力出故障</p>
        ${Object.entries(CALLS).map(
          ([label, name]) => html`
            <label title=${name}>
              <span>${label}</span>
              <select
                .value=${faults.calls[name] ?? ''}
                @change=${({ target }: Event) => {
                  const { [name]: _, ...others } = faults.calls;
                  const fault = (target as HTMLSelectElement).value as 'fails' | 'hangs' | '';
                  return set({ calls: fault ? { ...others, [name]: fault } : others });
                }}
              >
                <option value="">正常</option>
                <option value="fails">失败</option>
                <option value="hangs">不回答</option>
              </select>
            </label>
          `,
        )}
        <label>
          <span>已刷入系统模块（副屏）</span>
          <input
            type="checkbox"
            .checked=${records.hasModule}
            @change=${({ target }: Event) => {
              records.hasModule = (target as HTMLInputElement).checked;
              changed();
            }}
          >
        </label>
      `,
      box,
    );
  // Shows the controls at once with the initial values; the returned promise settles after the
  // real ones have been read and drawn.
  draw();
  return read();
}
