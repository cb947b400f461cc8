import { useCallback, useEffect, useState } from 'react';
import type { AttributeRequest, AttributeSchema } from '../../../contract/listings/category-rules.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { keepEqual } from '../../kit/keep-equal.ts';

const NO_RULES: AttributeSchema = { fields: [], sources: [], warnings: [] };

/** The warning of rules that could not be read. */
export const READ_FAILED = '没能读到类目属性，可以先填写自定义属性';

interface Options {
  /** Null while there is nothing to read. */
  request: AttributeRequest | null;
  /** The rules are also read again when this text changes. */
  trigger?: string;
  /** Names the store and category of the rules. Until a new answer comes, rules of the same scope stay. */
  scope: string;
  /** How long the request must stay the same before it is sent. */
  pauseMs: number;
}

/** The marketplace's rules for the attributes of a category. They are read again for each new request. */
export function useAttributeRules({ request, trigger = '', scope, pauseMs }: Options) {
  const read = request ? JSON.stringify([request, trigger, scope]) : '';
  const [answer, setAnswer] = useState({ read: '', scope: '', schema: NO_RULES });

  useEffect(() => {
    if (!request) return;
    return readLater(request, pauseMs, schema =>
      // Equal rules stay the same object, so that nothing is drawn again for them.
      setAnswer(before => ({ read, scope, schema: keepEqual(before.schema, schema) })),
    );
  }, [read]);

  return {
    schema: answer.scope === scope ? answer.schema : NO_RULES,
    reading: request !== null && answer.read !== read,
    /** Shows rules that were read elsewhere. */
    setRules: useCallback(
      (scope: string, schema: AttributeSchema) => setAnswer(({ read }) => ({ read, scope, schema })),
      [],
    ),
  };
}

/** Reads after a pause. Returns the function that cancels this and drops a late answer. */
export function readLater(
  request: AttributeRequest,
  pauseMs: number,
  take: (schema: AttributeSchema) => void,
): () => void {
  let wanted = true;
  const timer = setTimeout(async () => {
    const failed = () => ({ ...NO_RULES, warnings: [READ_FAILED] });
    const schema = await invokeInBackground('builder.category_attributes', request).catch(failed);
    if (wanted) take(schema);
  }, pauseMs);
  return () => {
    wanted = false;
    clearTimeout(timer);
  };
}
