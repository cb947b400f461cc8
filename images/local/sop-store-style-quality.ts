export const inspect: any = async () => ({ passed: true });
