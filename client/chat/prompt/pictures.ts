/** How a prompt shows the user's pictures, or says what is in them. */
import { withShortPictures } from '../../../common/pictures-in-text.ts';
import { pictureParts } from '../../providers/chat/messages.ts';
import type { ContentPart } from '../../providers/types.ts';
import type { ChatMessage } from '../../state/records.ts';
import type { SentPicture } from '../../state/sent-pictures.ts';

/** The pictures of earlier messages that stay in sight, by message. Of a described one, the model has the description. */
export type EarlierPictures = ReadonlyMap<string, Pick<SentPicture, 'dataUrls' | 'description'>>;

const isShown = ({ description }: Pick<SentPicture, 'description'>) => !description;

/** Whether the model sees any of these pictures itself. */
export const showsAny = (pictures: EarlierPictures): boolean => [...pictures.values()].some(isShown);

/** What is left of these pictures for a model that takes none. */
export const onlyDescribed = (pictures: EarlierPictures): EarlierPictures =>
  new Map([...pictures].filter(([, picture]) => !isShown(picture)));

/** The user's words, with the parts of the attached picture. */
export function buildRoleplayUserContent(text: string, images: readonly string[]): string | ContentPart[] {
  const words = withShortPictures(text.trim());
  if (images.length === 0) return words;
  return [{ type: 'text', text: words || '请观察这张图片，并以欧丝翠的身份自然回应。' }, ...pictureParts(images)];
}

/** The user's words, with what the vision model has said of their picture if it was asked. */
export function withDescription(text: string, description = ''): string {
  if (!description) return text;
  // What is written in the picture must not end the brackets, and pass for the user's words.
  const reply = description.replaceAll('）', ')');
  const note = `（多模态模型已经看过用户发来的图片，它对图片和这句话的回复是：${reply}\n以上只供参考。请以你自己的口吻自然地接着说：用户要的细节从里面挑，不要整段复述，也不要提到多模态模型或参考。）`;
  return `${text.trim()}\n${note}`.trim();
}

/**
 * An earlier message of the user. As long as its picture is in sight, it reads as it did when it was new, so that providers
 * can reuse what they have read.
 */
export function contentWithPicture(message: ChatMessage, pictures: EarlierPictures): string | ContentPart[] {
  const picture = pictures.get(message.id);
  if (!picture) return wordsWithPicture(message);
  return buildRoleplayUserContent(
    withDescription(message.text, picture.description),
    isShown(picture) ? picture.dataUrls : [],
  );
}

/** Begins what is known of a picture that is no longer in sight, in brackets behind the user's words. */
export const PICTURE_SHOWS = '随这句话发来的图片里是：';

/** What the user said, with what is left of a picture that is no longer in sight. */
export function wordsWithPicture({ text, imageDataUrl, imageDescription }: ChatMessage): string {
  const words = withShortPictures(text);
  if (!imageDataUrl) return words;
  const picture = imageDescription ? PICTURE_SHOWS + imageDescription : '随这句话发来的图片已经不在眼前。';
  return `${words}\n（${picture}）`.trim();
}
