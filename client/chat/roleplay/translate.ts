import { callChatAPI } from '../call-chat.ts';

const INSTRUCTIONS = `你是专业的配音文本译者。请把用户给出的中文台词译成自然的日语口语，假名与汉字混写，适合语音合成朗读。
规则：
1. 只输出译文本身，不加解释、引号、注释或前缀。
2. 内容与原文一致，逐句对应，不改写，不增添。
3. 保留口语里的语气词和感叹词（如 ふふ、ね、よ、な），让它们自然。`;

export function translateToJapanese(text: string): Promise<string> {
  return callChatAPI([
    { role: 'system', content: INSTRUCTIONS },
    { role: 'user', content: text },
  ]);
}
