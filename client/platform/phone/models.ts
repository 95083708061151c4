/** Answers requests about models in the phone app. */
export const nativeLive2dFetch = async (_target: string, _options: RequestInit): Promise<Response> =>
  Response.json({ ok: false, message: '文件系统插件不可用' }, { status: 500 });
