/*
 * Translates TDLib's sign-in states into the steps a screen can show, and sends the user's answers
 * back. The two directions meet only in TDLib: a method of the class resolves when its request is
 * accepted, while the new state comes separately and goes through the mapping here. No step is
 * stored, so callers must send the input that fits the latest state.
 */
import type * as td from './td';
import type { TdClient } from './td-client';
import { TdError } from './td-error';

export type CodeKind = 'telegram' | 'sms' | 'sms_word' | 'sms_phrase' | 'call' | 'flash_call' | 'missed_call' | 'fragment' | 'firebase';

/**
 * Either field is null where TDLib gives no such detail: a word or phrase has a hint but no
 * length, an SMS code the reverse.
 */
interface CodeType {
  kind: CodeKind;
  length: number | null;
  /** The beginning of the code word, the phrase or the calling number, or the URL where the code is shown. */
  hint: string | null;
}

/** The state of an account's sign-in. */
export type AuthStep =
  | { step: 'starting' | 'phone' | 'email' | 'registration' | 'purchase' | 'ready' | 'logging_out' | 'closed' }
  /** The account's data exists, but its key is missing. */
  | { step: 'key_lost' }
  /** The account's data exists, but TDLib can't open it. */
  | { step: 'damaged' }
  | { step: 'qr'; link: string }
  /** `timeout`: seconds until the next kind of code can be requested. */
  | ({ step: 'code'; phone: string; next: CodeKind | null; timeout: number } & CodeType)
  | { step: 'email_code'; pattern: string; length: number }
  | { step: 'password'; hint: string; hasRecovery: boolean; recoveryPattern: string };

/**
 * Flattens TDLib's code types into one shape, so that stepOf can spread the result into its 'code'
 * step.
 */
function codeType(type: td.AuthenticationCodeType): CodeType {
  switch (type['@type']) {
    case 'authenticationCodeTypeTelegramMessage':
      return { kind: 'telegram', length: type.length, hint: null };
    case 'authenticationCodeTypeSms':
      return { kind: 'sms', length: type.length, hint: null };
    case 'authenticationCodeTypeSmsWord':
      return { kind: 'sms_word', length: null, hint: type.first_letter };
    case 'authenticationCodeTypeSmsPhrase':
      return { kind: 'sms_phrase', length: null, hint: type.first_word };
    case 'authenticationCodeTypeCall':
      return { kind: 'call', length: type.length, hint: null };
    case 'authenticationCodeTypeFlashCall':
      return { kind: 'flash_call', length: null, hint: null };
    case 'authenticationCodeTypeMissedCall':
      return { kind: 'missed_call', length: type.length, hint: type.phone_number_prefix };
    case 'authenticationCodeTypeFragment':
      return { kind: 'fragment', length: type.length, hint: type.url };
    // Takes the Firebase variants, and also any type that isn't listed above. The fallback to null
    // covers a type without a length.
    default:
      return { kind: 'firebase', length: type.length ?? null, hint: null };
  }
}

/**
 * Pure mapping from TDLib's state. It never yields 'key_lost' or 'damaged', because these describe
 * stored data that couldn't be opened rather than a state TDLib reports.
 */
export function stepOf(state: td.AuthorizationState): AuthStep {
  switch (state['@type']) {
    case 'authorizationStateWaitPhoneNumber':
      return { step: 'phone' };
    case 'authorizationStateWaitOtherDeviceConfirmation':
      return { step: 'qr', link: state.link };
    case 'authorizationStateWaitCode': {
      const { phone_number: phone, type, next_type, timeout } = state.code_info;
      // Of the next code type only the kind is kept. A null next means that there is no other way
      // to send the code.
      return { step: 'code', phone, ...codeType(type), next: next_type ? codeType(next_type).kind : null, timeout };
    }
    case 'authorizationStateWaitEmailAddress':
      return { step: 'email' };
    case 'authorizationStateWaitEmailCode': {
      const { email_address_pattern: pattern, length } = state.code_info;
      return { step: 'email_code', pattern, length };
    }
    case 'authorizationStateWaitPassword': {
      const { password_hint: hint, has_recovery_email_address: hasRecovery, recovery_email_address_pattern: recoveryPattern } = state;
      return { step: 'password', hint, hasRecovery, recoveryPattern };
    }
    case 'authorizationStateWaitRegistration':
      return { step: 'registration' };
    case 'authorizationStateWaitPremiumPurchase':
      return { step: 'purchase' };
    case 'authorizationStateReady':
      return { step: 'ready' };
    case 'authorizationStateLoggingOut':
      return { step: 'logging_out' };
    // Both count as closed, so this step can appear while TDLib is still shutting down.
    case 'authorizationStateClosing':
    case 'authorizationStateClosed':
      return { step: 'closed' };
    // Covers the states before sign-in, such as waiting for TDLib's parameters, and any state that
    // isn't listed.
    default:
      return { step: 'starting' };
  }
}

/** Sends the user's input during a sign-in. The next step arrives as an update. */
export class AuthFlow {
  readonly #client: Pick<TdClient, 'invoke'>;

  constructor(client: Pick<TdClient, 'invoke'>) {
    this.#client = client;
  }

  async phone(typed: string): Promise<void> {
    // Drops spaces, brackets and dashes. A number typed without a plus gets one below: "1 (555)
    // 010-0199" is sent as "+15550100199".
    const number = typed.replace(/[^\d+]/g, '');
    // Input without a digit, such as "+", fails here without a request. As the method is async,
    // the caller gets a rejected promise, just as with an error from the client.
    if (!/\d/.test(number)) throw new TdError(400, 'PHONE_NUMBER_INVALID: phone number is empty', 'setAuthenticationPhoneNumber');
    await this.#client.invoke({
      '@type': 'setAuthenticationPhoneNumber',
      phone_number: number.startsWith('+') ? number : `+${number}`,
      settings: {
        '@type': 'phoneNumberAuthenticationSettings',
        allow_flash_call: false,
        allow_missed_call: false,
        is_current_phone_number: false,
        has_unknown_phone_number: false,
        allow_sms_retriever_api: false,
        firebase_authentication_settings: null,
        authentication_tokens: [],
      },
    });
  }

  /** Requests a QR code. `others` are the accounts already signed in here, so that the other device can refuse to add one twice. */
  async qr(others: readonly number[]): Promise<void> {
    // The list is copied, so the request doesn't share the caller's array.
    await this.#client.invoke({ '@type': 'requestQrCodeAuthentication', other_user_ids: [...others] });
  }

  /**
   * Only the ends are trimmed, because a code sent as a phrase contains spaces.
   */
  async code(typed: string): Promise<void> {
    await this.#client.invoke({ '@type': 'checkAuthenticationCode', code: typed.trim() });
  }

  /**
   * TDLib accepts this only if the 'code' step has a next kind and its timeout has passed.
   */
  async resend(): Promise<void> {
    await this.#client.invoke({ '@type': 'resendAuthenticationCode', reason: { '@type': 'resendCodeReasonUserRequest' } });
  }

  async email(typed: string): Promise<void> {
    await this.#client.invoke({ '@type': 'setAuthenticationEmailAddress', email_address: typed.trim() });
  }

  async emailCode(typed: string): Promise<void> {
    const code = { '@type': 'emailAddressAuthenticationCode', code: typed.trim() } as const;
    await this.#client.invoke({ '@type': 'checkAuthenticationEmailCode', code });
  }

  /** Sends the password as typed: spaces may belong to it. */
  async password(password: string): Promise<void> {
    await this.#client.invoke({ '@type': 'checkAuthenticationPassword', password });
  }

  /**
   * Has a code sent to the recovery email address, so it needs a 'password' step with hasRecovery.
   * The user's code then goes to recoveryCode.
   */
  async recover(): Promise<void> {
    await this.#client.invoke({ '@type': 'requestAuthenticationPasswordRecovery' });
  }

  /** Signs in with the recovery code. This removes the two-step password. */
  async recoveryCode(typed: string): Promise<void> {
    await this.#client.invoke({ '@type': 'recoverAuthenticationPassword', recovery_code: typed.trim(), new_password: '', new_hint: '' });
  }
}
