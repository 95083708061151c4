/** The persona's face follows the user's words at once, without the model. */
import { live2dService } from '../chat/services.ts';

/** The persona's expressions by words of the user. The first word that occurs counts. */
const NL_EXPRESSION_MAP = new Map([
  ['星星眼', '星星眼'],
  ['星星眼表情', '星星眼'],
  ['开心', 'happy'],
  ['高兴', 'happy'],
  ['微笑', 'smile'],
  ['笑', 'happy'],
  ['笑容', 'smile'],
  ['难过', 'sad'],
  ['伤心', 'sad'],
  ['悲伤', 'sad'],
  ['哭', 'cry'],
  ['委屈', 'cry'],
  ['哭哭', 'cry'],
  ['生气', 'angry'],
  ['愤怒', 'angry'],
  ['凶', 'angry'],
  ['气鼓鼓', 'angry'],
  ['害羞', 'shy'],
  ['脸红', 'blush'],
  ['娇羞', 'shy'],
  ['惊讶', 'surprised'],
  ['震惊', 'surprised'],
  ['吃惊', 'surprised'],
  ['思考', 'think'],
  ['疑惑', 'think'],
  ['晕', 'dizzy'],
  ['头晕', 'dizzy'],
  ['平静', 'calm'],
  ['淡定', 'calm'],
  ['正常', 'default'],
]);

/** A request for an expression, such as "做个开心的表情". In "做个笑脸", the word alone counts. */
const REQUEST =
  /(?:做出|做(?!出)|表演|展示|摆出|来一个|来个|露出|弄个|弄|换)\s*(?:一个|个|一下)?\s*((?!一个|个|一下)[\u4e00-\u9fff]{2,4}?)的?(?:表情|脸)/;

/** Shows the expression that the user's words ask for or name. Returns whether there was one to show. */
export function maybeAutoExpression(text: string): boolean {
  const asked = text.match(REQUEST)?.[1]?.replace(/的$/, '');
  const name = asked ?? [...NL_EXPRESSION_MAP.keys()].find((word) => text.includes(word));
  const presentation = live2dService();
  if (!name || !presentation?.setExpression) return false;
  const expression = NL_EXPRESSION_MAP.get(name) ?? name;
  console.log('[Live2D] 自然语言触发表情:', name, '→', expression);
  presentation.setExpression(expression);
  return true;
}
