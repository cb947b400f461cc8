/** An image is made, repaired once, and at last repaired by the larger model. */
export const STAGES = ['flash', 'repair', 'pro'] as const;

export type Stage = (typeof STAGES)[number];

export const STAGE_TEXTS: Record<Stage, string> = { flash: '', repair: '修图', pro: '正在增强修图' };
