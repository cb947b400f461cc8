/** The texts on an image. Records keep all of them in one field, `copy`; people see and type a line for each. */

/** Between the texts of a designed image: two characters, and no real line break. Other images have real ones. */
const DESIGNED_BREAK = '\\n';

/** The texts of a designed image as records keep them. */
export function designedCopy(lines: string[]): string {
  return lines.join(DESIGNED_BREAK);
}

/** The lines of any image's texts. */
export function linesOf(copy: string): string[] {
  return copy
    .split(/\\n|\r?\n/)
    .map(line => line.trim())
    .filter(line => line !== '');
}

export function isSameCopy(one: string, other: string): boolean {
  return linesOf(one).join('\n') === linesOf(other).join('\n');
}
