import { useCallback, useEffect, useState } from 'react';
import { userErrorText } from './error-text.ts';

interface Answer<T> {
  question: string;
  subject: string | null;
  reads: number;
  content?: T;
  failure?: string;
}

/**
 * What a command answers, for content that doesn't change by itself. `question` names what is asked, and null means that
 * nothing is. `ask` is called for each new question, and again with `read`. Answers to earlier questions are ignored, but
 * what is known about the same `subject` stays until the new answer is there.
 */
export function useAnswer<T>(question: string | null, ask: () => Promise<T>, subject = question) {
  const [reads, setReads] = useState(0);
  const [last, setLast] = useState<Answer<T>>();

  useEffect(() => {
    if (question === null) return;
    let wanted = true;
    const take = (answer: Pick<Answer<T>, 'content' | 'failure'>) => {
      // What was read before stays when a later read fails.
      if (wanted)
        setLast(last => ({
          question,
          subject,
          reads,
          content: last?.subject === subject ? last.content : undefined,
          ...answer,
        }));
    };
    ask().then(
      content => take({ content }),
      failure => take({ failure: userErrorText(failure) }),
    );
    return () => {
      wanted = false;
    };
  }, [question, subject, reads]);

  const answer = last?.subject === subject ? last : undefined;
  const reading = question !== null && !(answer?.question === question && answer.reads === reads);
  return {
    content: answer?.content,
    /** Stays while it is read again, so that the notice about it and its button keep their places. */
    failure: answer?.failure,
    reading,
    read: useCallback(() => setReads(count => count + 1), []),
  };
}
