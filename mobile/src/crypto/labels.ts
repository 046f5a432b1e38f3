// Part of the formats: records, payloads and secrets made under one text never open under another.
// Every client of a site uses exactly these.
const PRODUCT = 'tessarine';

/** Names the format of the wrapped user key, in its label and in its additional data. */
export const USER_KEY_TAG = 'user-key-1';
export const USER_KEY_WRAP_LABEL = `${PRODUCT}:${USER_KEY_TAG}:wrap`;

/** Opens the additional data of every chat payload. */
export const CHAT_PAYLOAD_TAG = 'chat-payload-1';

const secret = (purpose: string) => `${PRODUCT}:secret-1:${purpose}`;

/** What the keys of a one-time secret are derived under. */
export const SECRET_LABELS = {
  master: secret('master'),
  encryption: secret('encryption'),
  file: secret('file'),
  claimKey: secret('claim-key'),
  claimToken: secret('claim-token'),
} as const;
