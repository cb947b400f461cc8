import { useCallback, useEffect, useState } from 'react';
import { userErrorText } from '../kit/error-text.ts';

interface Answer<T> {
  question: string;
  reads: number;
  content?: T;
  failure?: string;
}

/**
 * The answer of a command to a question; null stands for no question. `ask` is called for each new question, and again
 * with `read`. Until the new answer comes, the last one to the same question stays. Answers to old questions are dropped.
 */
export function useAnswer<T>(question: string | null, ask: () => Promise<T>) {
  const [reads, setReads] = useState(0);
  const [last, setLast] = useState<Answer<T>>();

  useEffect(() => {
    if (question === null) return;
    let wanted = true;
    const take = (answer: Pick<Answer<T>, 'content' | 'failure'>) => {
      if (wanted) setLast({ question, reads, ...answer });
    };
    ask().then(
      content => take({ content }),
      failure => take({ failure: userErrorText(failure) }),
    );
    return () => {
      wanted = false;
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
