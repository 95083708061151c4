import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { gapAction } from '../../base/gap.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { offerToFill } from '../../ui/error-alert.ts';

/** Browsers word a request that never reached the provider in these ways. */
const NEVER_ARRIVED = /Failed to fetch|NetworkError|Load failed/i;

/** Tells why a list of models did not come, and that one can do without. `fillKey` leads to where a missing key goes. */
export function tellFetchFailure(error: unknown, fillKey: () => void, wayOut = '拉不到列表也可以手动输入模型名。') {
  const detail = String((error as Error | undefined)?.message ?? error);
  const reason = NEVER_ARRIVED.test(detail) ? '\n\n（浏览器直连被跨域拦截且本机中转不可用）' : '';
  const text = `获取模型列表失败：${detail}${reason}\n\n${wayOut}`;
  if (error instanceof ClientApiError && error.gap === 'key')
    void offerToFill(text, '获取模型', gapAction('key'), fillKey);
  else void showCustomAlert(text, '获取模型', { plain: true });
}
