/** A file that the seller has chosen, with its content. */
export interface AttachmentFile {
  name: string;
  /** In bytes. */
  size: number;
  /** Base64. */
  data: string;
  kind: 'image' | 'text';
}

export async function readAttachmentFile(file: File): Promise<AttachmentFile> {
  const { name, size, type } = file;
  const data = await readBase64(file, name);
  return { name, size, data, kind: type.startsWith('image/') ? 'image' : 'text' };
}

/** The content of a file, or of a part of it. */
export async function readBase64(content: Blob, name: string): Promise<string> {
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(`文件读取失败：${name}`));
    reader.readAsDataURL(content);
  });
  return address.slice(address.indexOf(',') + 1);
}
