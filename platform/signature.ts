import { createPublicKey, verify } from 'node:crypto';

/** Whether the owner of a key signed these bytes. The public key is PEM, the signature Base64 (Ed25519). */
export function isSigned(bytes: Uint8Array, signature: string, publicKey: string): boolean {
  try {
    return verify(null, bytes, createPublicKey(publicKey), Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}
