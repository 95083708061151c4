import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { cutText } from '../../base/text.ts';
import type { ChatNotice } from '../notices.ts';

const NO_PICTURES =
  /not a multimodal|not multimodal|does not support (image|vision|multimodal model)|vision.*not supported/i;
const ACCOUNT_EMPTY = /quota|exhausted|insufficient|funds|balance|free tier|credit|payment/i;

/** The vision model could not describe the user's picture. `alert` tells the user what to do about it. */
export class VisionFailure extends ClientApiError {
  readonly alert: ChatNotice;

  constructor(reason: string, visionModel: string) {
    super('VISION_FAILED', `图片转述失败：${reason}`);
    this.alert = adviceOn(reason, visionModel);
    this.providerLogged = true;
  }
}

function adviceOn(reason: string, visionModel: string): ChatNotice {
  if (NO_PICTURES.test(reason)) {
    return {
      title: '视觉模型配置错误',
      message: `视觉模型不支持图片（服务商提示：${cutText(reason, 160)}）。

请在 设置 → 模型 → 对话模型 → 图片转述 里换一个支持图片的多模态模型（如 Qwen-VL、GLM-4V、GPT-4o）。当前模型名：${visionModel}`,
    };
  }
  if (ACCOUNT_EMPTY.test(reason)) {
    return {
      title: '服务商额度不足',
      message: `服务商提示：${cutText(reason, 220)}

这是账号额度问题，不是应用问题：
· 免费额度已用完 → 请在服务商控制台充值；
· 或关闭"仅使用免费档"（use free tier only）模式；
· 或换一个还有额度的模型（点「🔄 获取模型」查看）。`,
    };
  }
  return {
    title: '图片转述失败',
    message: `图片转述失败：${reason}

请检查 设置 → 模型 → 对话模型 → 图片转述 里选的模型，以及它所属提供商在「对话模型」里的 API 地址 / Key。
（本次未把图片转发给主模型，避免出现误导性报错）`,
  };
}
