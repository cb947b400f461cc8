import { useState } from 'react';
import { invokeInBackground } from '../../kit/command.ts';
import { useAnswer } from '../../kit/use-answer.ts';

/** How many lists are asked for at a time, so that the seller's other work goes on. */
const AT_A_TIME = 8;

/** The categories below the first level, for a seller who looks for one by its name. They are read when the search begins. */
export function useLowerCategories() {
  const [isWanted, want] = useState(false);
  const { content, failure, reading, read } = useAnswer(isWanted ? 'all' : null, readLowerCategories);
  return {
    paths: content,
    failure,
    reading,
    search() {
      want(true);
      if (failure && !reading) read();
    },
  };
}

/** The paths of all categories of the second and the third level, as their names. */
async function readLowerCategories(): Promise<string[][]> {
  const second = await readBelow(await readBelow([[]]));
  return [...second, ...(await readBelow(second))];
}

/**
 * How well a category's name suits what the seller looks for; 0 when it doesn't. A product is often called more exactly than its
 * category: 晾衣架 belongs to 衣架.
 */
export function closeness(wanted: string, name = ''): number {
  const [text, found] = [wanted.trim().toLowerCase(), name.toLowerCase()];
  if (found.includes(text)) return 2;
  return found.length > 1 && text.includes(found) ? 1 : 0;
}

async function readBelow(paths: string[][]): Promise<string[][]> {
  const found: string[][] = [];
  for (let start = 0; start < paths.length; start += AT_A_TIME) {
    const lists = paths.slice(start, start + AT_A_TIME).map(async parents => {
      const names = await invokeInBackground('builder.category_options', { parents });
      return names.map(name => [...parents, name]);
    });
    found.push(...(await Promise.all(lists)).flat());
  }
  return found;
}
