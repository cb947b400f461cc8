import type { Payload } from '../../contract/commands/index.ts';
import { unusableField } from '../../contract/draft-form.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import { refuse } from '../../platform/refusal.ts';

/** A client's form, if the program can work with it. A client may add fields of its own. */
export function readForm(form: Payload): DraftForm {
  const field = unusableField(form);
  if (field) throw refuse(`form.${field}的内容格式不正确`, 400);
  return form;
}
