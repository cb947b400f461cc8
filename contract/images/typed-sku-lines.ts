/** A SKU as it is typed for an instruction, such as "米白色｜收纳盒1个". */
export function typedSku(line: string): { value1: string; contents: string; complete: boolean } {
  const parts = line.split(/[|｜]/).map(part => part.trim());
  const [value1 = '', ...others] = parts;
  return { value1, contents: others.join('｜'), complete: parts.length > 1 && parts.every(Boolean) };
}
