/*
 * Walks one `watchService` through losses, trials and recovery on a mocked clock, so the steps
 * depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ProviderError } from '../../images/providers/provider-error.ts';
import { watchService } from './service-trouble.ts';

test('while the service gives no clear answers, only one image at a time is risked', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const trouble = watchService();
  const lost = new ProviderError('HTTP 503', 'PROVIDER_RESULT_UNKNOWN');
  const isHeld = () => assert.throws(() => trouble.check(), { code: 'PROVIDER_NOT_SUBMITTED' });

  trouble.learn(lost);
  trouble.check();
  trouble.learn();
  trouble.learn(lost);
  trouble.check();
  trouble.learn(lost);
  isHeld();
  // Two losses hold for 2 × 20 s. The next check lets one trial pass and holds the others for five
  // minutes.
  t.mock.timers.tick(40_000);
  trouble.check();
  t.mock.timers.tick(4 * 60_000);
  isHeld();
  trouble.learn(lost);
  isHeld();
  // The third loss holds for 3 × 20 s.
  t.mock.timers.tick(60_000);
  trouble.check();
  trouble.learn(new ProviderError('HTTP 400', 'PROVIDER_REJECTED', { http_status: 400 }));
  trouble.check();
  trouble.check();
});
