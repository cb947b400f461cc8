/*
 * Runs the settings form against a fake host that stores what it is sent and answers with what it
 * holds. The stored settings are replaced between editing and saving, which shows that a save
 * merges the edits into a fresh reading.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SourcingSettings } from '../../contract/sourcing/preview.ts';
import { createSettingsForm } from './settings-form.ts';

const FILTERS = { onlyDropship: false, minPrice: null, maxPrice: null, shippingHours: null };

test('what was stored elsewhere meanwhile is kept, and impossible prices are not saved', async () => {
  let stored: SourcingSettings = { multiplier: 2, image_mode: null, filters: FILTERS };
  const invoke = async (type: string, settings: SourcingSettings) => {
    if (type === 'sourcing1688.settings_save') stored = settings;
    return stored;
  };
  Object.assign(window, { listingApp: { invoke } });

  const form = createSettingsForm();
  form.edit({ multiplier: 2.5 });
  form.edit({ filters: { minPrice: 15 } });
  // Merged with the edits, this gives a lowest price of 15 over a highest of 10, so nothing is
  // sent and the stored multiplier stays 2.
  stored = { multiplier: 2, image_mode: 'product', filters: { ...FILTERS, maxPrice: 10, shippingHours: 48 } };
  assert.equal(await form.save(), null);
  assert.match(form.state().failure, /最低售价不能高于最高售价/);
  assert.equal(stored.multiplier, 2);

  form.edit({ filters: { maxPrice: 150 } });
  await form.save();
  const filters = { ...FILTERS, minPrice: 15, maxPrice: 150, shippingHours: 48 };
  assert.deepEqual(stored, { multiplier: 2.5, image_mode: 'product', filters });
  assert.deepEqual(form.state(), { changes: {}, failure: '' });
});
