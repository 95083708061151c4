/** A guess from the model's name, for a hint in the settings. `image-verdict.ts` knows what real requests have shown. */
export function visionModelLooksMultimodal(model: string): boolean {
  return /gpt-4o|gpt-4\.1|gpt-5|gemini|claude-3|claude-4|glm-4v|glm-4\.5v|pixtral|llava|internvl|minicpm-v|vision|multimodal|\bo[34]\b|qwen\S*vl/i.test(
    model,
  );
}
