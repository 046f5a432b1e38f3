import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { base } from './core';
import { desktopEn, desktopUk } from './desktop';
import type { Dictionary } from './dictionary';
import { en } from './en';
import { countForm, setLocale, t } from './index';
import { uk } from './uk';

test('no text is defined twice or left out', async () => {
  const defined = Object.keys(base);
  for (const room of ['areas', 'telegram', 'instagram']) {
    for (const file of readdirSync(new URL(room, import.meta.url)).filter((name) => name !== 'index.ts')) {
      const area = (await import(`./${room}/${file.replace('.ts', '')}.ts`)) as { en: Dictionary };
      defined.push(...Object.keys(area.en));
    }
  }
  expect(defined.toSorted()).toEqual(Object.keys(en).toSorted());
});

test('both languages have the same placeholders and numbers', () => {
  const facts = (text: string) => (text.match(/:\w+|\d+/g) ?? []).toSorted().join(' ');
  const compare = (texts: Dictionary, others: Dictionary) => {
    for (const [key, text] of Object.entries(texts)) expect(facts(others[key] ?? 'missing'), key).toBe(facts(text));
  };
  compare(en, uk);
  compare(uk, en);
  compare(desktopEn, desktopUk);
  compare(desktopEn, en);
});

// These keys are built at run time, so the compiler can't check that their texts exist.
const FAMILIES = {
  alert_:
    'account_email_changed call_missed chat_added chat_mention chat_scheduled_failed chat_scheduled_topic secret_deleted secret_locked secret_lost secret_opened secret_received unknown',
  call_row_: ['incoming', 'outgoing', 'missed', 'cancelled', 'unanswered', 'declined', 'failed']
    .flatMap((sort) => [sort, `${sort}_video`])
    .join(' '),
  call_rows_missed_: 'one few many video_one video_few video_many',
  emoji_: 'smileys gestures hearts animals food activity travel objects symbols',
  ttl_: '600 3600 86400 604800',
  tg_audience_: 'everybody contacts nobody custom',
  tg_poll_problem_: 'question options option_length explanation quiz',
  tg_preview_:
    'photo video gif sticker voice round audio file poll location contact call story game invoice expired service unsupported rich paid checklist giveaway giveaway_results gift_code group_call live_location dice',
  tg_privacy_userPrivacySetting:
    'ShowStatus ShowProfilePhoto ShowPhoneNumber ShowLinkInForwardedMessages AllowCalls AllowPeerToPeerCalls AllowChatInvites AllowFindingByPhoneNumber',
};

test('every key that is built at run time has a text', () => {
  for (const [prefix, members] of Object.entries(FAMILIES)) {
    const found = Object.keys(en).filter((key) => key.startsWith(prefix));
    expect(found.toSorted()).toEqual(
      members
        .split(' ')
        .map((member) => prefix + member)
        .toSorted(),
    );
  }
  const raised =
    'already_in_call call_gone csrf damaged download_expired empty_secret file_too_large invalid_credentials invalid_image invalid_recipient invalid_request network no_camera no_chat_key no_key no_microphone no_recipients not_found password_short poll_invalid schedule_range unavailable voice_no_microphone waiting_keys wrong_password';
  expect(Object.keys(en)).toEqual(expect.arrayContaining(raised.split(' ').map((code) => `error_${code}`)));
});

test('missed calls have the right plural forms', () => {
  const missed = (count: number) => t(`call_rows_missed_${countForm(count)}`, { count });
  setLocale('uk');
  expect([1, 3, 11, 21].map(missed)).toEqual([
    '1 пропущений дзвінок',
    '3 пропущені дзвінки',
    '11 пропущених дзвінків',
    '21 пропущений дзвінок',
  ]);
  setLocale('en');
  expect([1, 3, 21].map(missed)).toEqual(['1 missed call', '3 missed calls', '21 missed calls']);
});
