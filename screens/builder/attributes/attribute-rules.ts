import { useCallback, useEffect, useState } from 'react';
import type { AttributeRequest, AttributeSchema } from '../../../contract/category-rules.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { keepEqual } from '../../kit/keep-equal.ts';

export const NO_RULES: AttributeSchema = { fields: [], sources: [], warnings: [] };

const READ_FAILED = '类目属性没有读取成功。可以先填写自定义属性，稍后重新加载。';

interface Options {
  /** Nothing while there is nothing to read. */
  request: AttributeRequest | null;
  /** Whatever else makes a new read necessary. */
  occasion?: string;
  /** What the rules are for. Until a new answer has come, the rules of the same scope stay. */
  scope: string;
  /** A read waits until nothing has changed for so long. */
  pauseMs: number;
}

/** The marketplace's rules for the attributes of a category, read again with every change. */
export function useAttributeRules({ request, occasion = '', scope, pauseMs }: Options) {
  const read = request ? JSON.stringify([request, occasion, scope]) : '';
  const [answer, setAnswer] = useState({ read: '', scope: '', schema: NO_RULES });

  useEffect(() => {
    if (!request) return;
    return readLater(request, pauseMs, schema =>
      // Rules that say the same stay the same object: nothing is drawn or reported again for them.
      setAnswer(before => ({ read, scope, schema: keepEqual(before.schema, schema) })),
    );
  }, [read]);

  return {
    schema: answer.scope === scope ? answer.schema : NO_RULES,
    reading: request !== null && answer.read !== read,
    /** Takes over rules that came in another way. */
    adopt: useCallback(
      (scope: string, schema: AttributeSchema) => setAnswer(({ read }) => ({ read, scope, schema })),
      [],
    ),
  };
}

/** Returns the function that calls the read off, or drops its answer. */
function readLater(request: AttributeRequest, pauseMs: number, take: (schema: AttributeSchema) => void) {
  let awaited = true;
  const timer = setTimeout(async () => {
    const failed = () => ({ ...NO_RULES, warnings: [READ_FAILED] });
    const schema = await invokeInBackground('builder.category_attributes', request).catch(failed);
    if (awaited) take(schema);
  }, pauseMs);
  return () => {
    awaited = false;
    clearTimeout(timer);
  };
}
