import type { CopySkill } from '../../../contract/copy-skills.ts';

/** A text that can be used for a skill: a copy, with the blanks around it removed. */
export function copyValue<Value = unknown>(_value: unknown, _skill: CopySkill): Value {
  throw new Error('not built yet');
}
