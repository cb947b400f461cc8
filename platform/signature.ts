import { createPublicKey, verify } from 'node:crypto';

/** Whether the bytes have a valid Ed25519 signature. The public key is PEM, the signature Base64. */
export function isSigned(bytes: Uint8Array, signature: string, publicKey: string): boolean {
  try {
    return verify(null, bytes, createPublicKey(publicKey), Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}
