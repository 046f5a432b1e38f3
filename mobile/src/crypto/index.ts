export { KdfUnavailableError, derivePasswordKey, prepareDerivation, withSharedWorkers } from './argon2';
export * from './chat-keys';
export * from './envelopes';
export * from './file-manifest';
export * from './file-names';
export * from './file-stream';
export * from './key-derivation';
export * from './passwords';
export * from './payloads';
export * from './safety-code';
export { b64Decode, b64Encode, b64urlDecode, b64urlEncode, fromUtf8, sodiumReady, toUtf8, wipe } from './sodium';
export * from './unlocked-key';
export {
  type KdfLimits,
  type KeyApi,
  type PasswordChange,
  type UnlockedKey,
  type UserKeyRecord,
  type WrappedKey,
  WrongKeyPassword,
  createUserKey,
  ensureUserKey,
  rewrapForPasswordChange,
  unwrapUserKey,
  wrapSecretKey,
  wrapSecretKeyAt,
} from './user-key';
export * from './wipe-epoch';
