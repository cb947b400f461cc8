/*
 * Checks proposedValues with the source value 搪瓷, which is in neither list of options: the closed
 * attribute drops it, and the free one puts it first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import { proposedValues } from './suggestions.ts';

test('a value of the source product is offered only where the marketplace takes it', () => {
  const asked = (name: string, free: boolean) =>
    ({
      name,
      options: ['金属', '陶瓷'],
      options_complete: !free,
      free,
      multiple: false,
    }) as AttributeDefinition;
  // 产地 gets no definition below, so nothing refuses its value.
  const source = ['材质', '风格', '产地'].map(name => ({ name, value: '搪瓷' }));
  assert.deepEqual(Object.fromEntries(proposedValues(source, [asked('材质', false), asked('风格', true)])), {
    材质: ['金属', '陶瓷'],
    风格: ['搪瓷', '金属', '陶瓷'],
    产地: ['搪瓷'],
  });
});
