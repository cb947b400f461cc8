export const applySkuStyle: any = async ({ bytes }: any) => ({ bytes, style_palette: {} });
