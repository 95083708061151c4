/** Whether a model sounds like one that sees pictures. Only good for a hint: the truth comes from asking it. */
export function visionModelLooksMultimodal(model: string): boolean {
  return /gpt-4o|gpt-4\.1|gpt-5|gemini|claude-3|claude-4|glm-4v|glm-4\.5v|pixtral|llava|internvl|minicpm-v|vision|multimodal|\bo[34]\b|qwen\S*vl/i.test(
    model,
  );
}
