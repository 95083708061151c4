export type TagStep = { operation: string; args: Record<string, unknown> } | { notice: string };
export const OstrelTags = {
  extractOperations: (text: string): string[] => [...text.matchAll(/\[操作:([^\]]*)\]/g)].map((m) => m[1]!),
};
export const dispatchOperations = (text: string): TagStep[] =>
  OstrelTags.extractOperations(text).map((it) => ({ operation: it.split(' ')[0]!, args: { path: it.split(' ')[1] } }));
