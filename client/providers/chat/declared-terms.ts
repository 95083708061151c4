/** Reads from a service's list of models what each takes, so that not even the first request is refused. */
import { isRecord } from '../../base/json.ts';
import { isKnown, learnTerms, NOTHING_KNOWN, type Terms } from './terms.ts';
import { valueOf, type WishKind } from './wishes.ts';

/** The parameters by which OpenRouter says what a model takes. */
const PARAMETERS: readonly [WishKind, string][] = [
  ['tools', 'tools'],
  ['temperature', 'temperature'],
  ['top_p', 'top_p'],
  ['thinking', 'reasoning'],
];

/** Notes what an entry of the list says, unless the model itself has shown its terms already. */
export function noteDeclaredTerms(baseUrl: string, model: string, entry: unknown) {
  const declared = isRecord(entry) ? declaredIn(entry) : null;
  if (!declared) return;
  for (const thinking of [true, false])
    if (!isKnown({ baseUrl, model }, thinking))
      learnTerms({ baseUrl, model }, thinking, { ...NOTHING_KNOWN, ...declared });
}

function declaredIn({ supported_parameters, reasoning, capabilities }: Record<string, any>): Partial<Terms> | null {
  if (Array.isArray(supported_parameters)) {
    const missing = PARAMETERS.filter(([, name]) => !supported_parameters.includes(name)).map(([kind]) => kind);
    const refused = reasoning?.mandatory === true ? [{ reasoning: { effort: 'none' } }] : [];
    return { without: new Set(missing), refusedValues: new Set(refused.map((way) => valueOf('thinking', way))) };
  }
  // Anthropic names each way of thinking.
  const types = capabilities?.thinking?.types;
  if (!isRecord(types)) return null;
  const isSupported = (type: string) => types[type]?.supported === true;
  const refused = [
    ...(isSupported('disabled') ? [] : [{ thinking: { type: 'disabled' } }]),
    ...(isSupported('adaptive') ? [] : [{ thinking: { type: 'adaptive', display: 'summarized' } }]),
  ];
  return {
    advised: new Set(isSupported('between_tools') ? ['between_tools'] : []),
    refusedValues: new Set(refused.map((way) => valueOf('thinking', way))),
  };
}
