import { port } from '../../../base/port.ts';

/** The persona takes a step on the phone. */
export const phoneStepShown = port<[action: string]>('[Agent] 手机操作没能记下:');
