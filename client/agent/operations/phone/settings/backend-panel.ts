/** The panel in which the user chooses how she operates the phone. */
import { live } from 'lit-html/directives/live.js';
import { changeSettings } from '../../../../settings/save.ts';
import { state } from '../../../../state/app-state.ts';
import { changes } from '../../../../state/changes.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { byId } from '../../../../ui/elements.ts';
import { closablePanel } from '../../../../ui/overlay.ts';
import { draw, html } from '../../../../ui/template.ts';
import {
  AGENT_BACKENDS,
  type BackendId,
  backendNameOf,
  backendsChanged,
  backendStatus,
  currentBackendId,
  refreshBackendStatus,
} from '../backends.ts';
import { BACKEND_SETUP, openBackendSetup } from './backend-setup.ts';
import { backendStatusBadge, describeNoChoice, detailOf, startRefreshButton } from './backends-section.ts';

/**
 * Call this once at startup, when the elements it looks up exist. The first draw doesn't wait for
 * the panel to open, because `renderBackendList` also fills `backendCurrent`.
 */
export function startBackendPanel() {
  const panel = closablePanel(byId('backendPanel'), byId('backendPanelClose'));
  byId('settingBackendChooseBtn').addEventListener('click', () => {
    panel.open();
    // Not awaited, so the panel opens at once with the statuses known so far; the list is drawn
    // anew when `backendsChanged` fires.
    void refreshBackendStatus();
  });
  startRefreshButton('backendRefresh');
  for (const change of [backendsChanged, changes.settings]) change.add(renderBackendList);
  renderBackendList();
}

function renderBackendList() {
  const chosen = currentBackendId();
  // Only the words are used here, not the tone, and they are shown only while nothing is chosen.
  const [, note] = describeNoChoice('选一种即可启用（需要该方式在你这台设备上可用）。');
  draw(
    byId('backendList'),
    html`${chosen ? '' : html`<p class="callout">${note}</p>`}
      <div class="sheet" role="radiogroup" aria-labelledby="backendTitle">${AGENT_BACKENDS.map(row)}</div>`,
  );
  byId('backendCurrent').textContent = backendNameOf(chosen) || '尚未选择';
}

function row({ id, name, tag, desc, need }: (typeof AGENT_BACKENDS)[number]) {
  const status = backendStatus[id];
  // Undefined while there is no status yet, and empty where the badge already says it all; in both
  // cases the row gets no detail line.
  const detail = status && detailOf(status);
  const isChosen = id === currentBackendId();
  // A click checks the radio button without lit knowing, so `live` compares with the element's
  // real state instead of the value last drawn.
  return html`<div class="row backend-row ${isChosen ? 'is-current' : ''}">
    <label>
      <input
        type="radio"
        class="radio"
        name="agentBackend"
        .checked=${live(isChosen)}
        @change=${() => selectBackend(id)}
      />
      <span class="row-head">
        <strong>${name}</strong><small>${tag}</small>${isChosen ? html`<small>当前使用</small>` : ''}
        ${backendStatusBadge(status)}
      </span>
      ${detail && html`<span class="text-${status.state === 'ready' ? 'ok' : 'warn'}">${detail}</span>`}
      <span>${desc}</span>
    </label>
    <div class="row-actions">
      <small>需要：${need}</small>
      <button type="button" class="btn btn-quiet" @click=${() => openBackendSetup(id)}>
        ${BACKEND_SETUP[id].label}
      </button>
    </div>
  </div>`;
}

/**
 * The choice is stored whatever the status is, so a backend that can't be used yet may be chosen;
 * the dialogs below only inform.
 */
function selectBackend(id: BackendId) {
  changeSettings(() => void (state.settings.agentBackend = id));
  console.info('[Agent] 实现方式已选为:', id);
  const status = backendStatus[id];
  // Without a status the check hasn't answered yet, so there is nothing to warn of.
  if (!status || status.state === 'ready') return;
  if (status.state === 'silent') {
    const text = `已选择「${backendNameOf(id)}」，但还不知道它能不能用：${status.text}`;
    return void showCustomAlert(text, '手机没有回应', { plain: true });
  }
  // Only `unavailable` and `pending` get here: the first shows the notice, a blank line and the
  // advice, the second the notice alone.
  const notice = `已选择「${backendNameOf(id)}」，但它现在还不能用：${status.text || '状态未知'}`;
  const advice = `点这张卡片右侧的「${BACKEND_SETUP[id].label}」完成授权，然后点「重新检测」。`;
  // In a browser, nothing that the user could set up would help.
  const message = status.state === 'pending' ? notice : `${notice}\n\n${advice}`;
  void showCustomAlert(message, '还需要一步', { plain: true });
}
