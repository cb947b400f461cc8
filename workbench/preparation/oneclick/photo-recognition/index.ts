export { confirmOneclickIntake } from './confirm.ts';
export { recognizeOneclickIntake } from './recognize.ts';
