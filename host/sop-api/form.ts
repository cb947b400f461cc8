import type { Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import { unusableField } from '../../contract/usable-form.ts';
import { refuse } from '../../platform/refusal.ts';

/** Fails when the program can't work with the form of a client. Unknown fields are allowed. */
export function readForm(form: Payload): DraftForm {
  const field = unusableField(form);
  if (field) throw refuse(`form.${field}的内容格式不正确`, 400);
  return form;
}
