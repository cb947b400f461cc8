import { openImageService } from '../tests/setup/image-service.ts';
import { findsFaults } from '../tests/setup/text-answers.ts';

// Plays the image services in a process of its own, and finds every image wrong.
const CHECKS = 30;
const service = await openImageService();
const faults = Array.from({ length: CHECKS }, () => findsFaults('盒盖少了一圈边，请按图1补上'));
service.next('checks', ...faults);
process.send?.(service.environment);
