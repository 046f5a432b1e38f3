// Part of the data formats, and the same in all clients of a site: data encrypted under one label can't be decrypted under another.
const PRODUCT = 'tessarine';

/** The format of the wrapped user key. It is part of the derivation label and of the additional data. */
export const USER_KEY_TAG = 'user-key-1';
export const USER_KEY_WRAP_LABEL = `${PRODUCT}:${USER_KEY_TAG}:wrap`;

/** The start of the additional data of every chat payload. */
export const CHAT_PAYLOAD_TAG = 'chat-payload-1';

const secret = (purpose: string) => `${PRODUCT}:secret-1:${purpose}`;

/** Labels for deriving the keys and the claim token of a one-time secret. */
export const SECRET_LABELS = {
  master: secret('master'),
  encryption: secret('encryption'),
  file: secret('file'),
  claimKey: secret('claim-key'),
  claimToken: secret('claim-token'),
} as const;
