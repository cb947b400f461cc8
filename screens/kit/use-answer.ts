import { useCallback, useEffect, useState } from 'react';
import { userErrorText } from './error-text.ts';

interface Answer<T> {
  question: string;
  reads: number;
  content?: T;
  failure?: string;
}

/**
 * What a command answers, for content that doesn't change by itself. `question` names what is asked, and null means that
 * nothing is. `ask` is called for each new question, and again with `read`. Answers to earlier questions are ignored.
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
