const SYSTEM_NAMES =
  /^(?:\.|~\$|(?:__MACOSX|System Volume Information|\$RECYCLE\.BIN|@eaDir|#recycle|desktop\.ini|(?:eh)?thumbs.*\.db)$)/i;

/**
 * Whether a file or folder is one that systems and other programs put beside the seller's files, such as a "._1.jpg" for each
 * "1.jpg".
 */
export function isSystemFile(name: string): boolean {
  return SYSTEM_NAMES.test(name);
}
