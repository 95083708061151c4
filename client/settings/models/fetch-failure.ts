/** Browsers word a request that never reached the provider in these ways. */
const NEVER_ARRIVED = /Failed to fetch|NetworkError|Load failed/i;

/** Why a list of models did not come, and that one can do without. */
export function modelFetchFailureText(error: unknown, wayOut = '拉不到列表也可以手动输入模型名。'): string {
  const detail = String((error as Error | undefined)?.message ?? error);
  const reason = NEVER_ARRIVED.test(detail) ? '\n\n（浏览器直连被跨域拦截且本机中转不可用）' : '';
  return `获取模型列表失败：${detail}${reason}\n\n${wayOut}`;
}
