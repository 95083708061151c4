/** Which model looks at pictures for the chat model. */
import { chatModelKey, parseChatModelKey } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import { chatModelChoices, isOffered, type Choice } from './choices.ts';

/** Stands in a select for the separate address that older versions looked at pictures with. It is no provider's id. */
const LEGACY_VISION_PROVIDER = '__legacy_vision__';
const LEGACY_VISION = chatModelKey({ providerId: LEGACY_VISION_PROVIDER, model: '' });

/** The model at the separate address, empty when there is none. */
function legacyVisionModel(): string {
  const { visionBaseUrl, visionApiKey, visionModel } = state.settings;
  return visionBaseUrl.trim() && visionApiKey.trim() ? visionModel.trim() : '';
}

export function visionChoices(): Choice[] {
  const legacy = legacyVisionModel();
  return [
    { value: '', label: '不使用图片转述' },
    ...chatModelChoices(),
    ...(legacy ? [{ value: LEGACY_VISION, label: `独立地址 · ${legacy}` }] : []),
  ];
}

/** Older records hold only the model's name. */
export function visionChoice(): string {
  const { visionEnabled, visionProviderId, visionModel } = state.settings;
  const model = visionModel.trim();
  if (!model) return '';
  const models = chatModelChoices();
  if (visionProviderId) {
    const key = chatModelKey({ providerId: visionProviderId, model });
    return isOffered(models, key) ? key : '';
  }
  if (legacyVisionModel() && visionEnabled) return LEGACY_VISION;
  return models.find(({ value }) => parseChatModelKey(value).model === model)?.value ?? '';
}

export function bindVision(choice: string) {
  const { settings } = state;
  if (choice === LEGACY_VISION) return void Object.assign(settings, { visionEnabled: true, visionProviderId: '' });
  const { providerId, model } = parseChatModelKey(choice);
  Object.assign(settings, {
    visionEnabled: Boolean(providerId && model),
    visionProviderId: providerId,
    visionModel: model,
  });
}
