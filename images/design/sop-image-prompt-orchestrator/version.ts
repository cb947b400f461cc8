/** Changes when the same image would get another prompt. Every bundle has it. */
export const VERSION = '2.0.0';
