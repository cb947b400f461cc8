import { useCallback, useEffect, useState } from 'react';
import { userErrorText } from '../kit/error-text.ts';

interface Answer<T> {
  question: string;
  reads: number;
  content?: T;
  failure?: string;
}

/**
 * What a command answers to a question of the page; null stands for none. With another question, and with `read`, it is
 * asked anew: the last answer to the same question stays until then, and one that comes too late is dropped.
 */
export function useAnswer<T>(question: string | null, ask: () => Promise<T>) {
  const [reads, setReads] = useState(0);
  const [last, setLast] = useState<Answer<T>>();

  useEffect(() => {
    if (question === null) return;
    let awaited = true;
    const take = (answer: Pick<Answer<T>, 'content' | 'failure'>) => {
      if (awaited) setLast({ question, reads, ...answer });
    };
    ask().then(
      content => take({ content }),
      failure => take({ failure: userErrorText(failure) }),
    );
    return () => {
      awaited = false;
    };
  }, [question, reads]);

  const answer = last?.question === question ? last : undefined;
  const reading = question !== null && answer?.reads !== reads;
  return {
    content: answer?.content,
    failure: reading ? undefined : answer?.failure,
    reading,
    read: useCallback(() => setReads(count => count + 1), []),
  };
}
