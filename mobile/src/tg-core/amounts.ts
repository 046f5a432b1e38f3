/*
 * Turns raw amounts and lengths of time into short display text. Amounts arrive as whole small
 * units and are divided just before formatting; only the units of a period are translated.
 */
import { t } from '../i18n';

export const stars = (count: number): string => `${count} ⭐`;

/**
 * Number drops trailing zeros after rounding: 1500000000 nanotons give "1.5 TON", not "1.50 TON".
 */
const inTon = (amount: number): string => `${Number(amount.toFixed(2))} TON`;
/** Formats nanotons. */
export const ton = (nanotons: number): string => inTon(nanotons / 1e9);
/** Formats hundredths of a TON. */
export const tonCents = (hundredths: number): string => inTon(hundredths / 100);

const WITHOUT_CENTS = 'BIF CLP DJF GNF ISK JPY KMF KRW MGA PYG RWF UGX UYI VND VUV XAF XOF XPF'.split(' ');
const WITH_THOUSANDTHS = 'BHD IQD JOD KWD LYD OMR TND'.split(' ');

/** Formats an amount in the currency's smallest unit. "XTR" stands for Telegram's stars. */
export function money(currency: string, amount: number): string {
  if (currency === 'XTR') return stars(amount);
  // The divisor and the printed digits both follow from this: 12345 gives "12345 JPY", "12.345
  // KWD" or "123.45 EUR".
  const decimals = WITHOUT_CENTS.includes(currency) ? 0 : WITH_THOUSANDTHS.includes(currency) ? 3 : 2;
  return `${(amount / 10 ** decimals).toFixed(decimals)} ${currency}`.trim();
}

const two = (part: number) => String(part).padStart(2, '0');

/** "1:02:05" or "0:59" */
export function durationText(seconds: number): string {
  // Fractions are cut off and negative input becomes "0:00".
  const whole = Math.max(0, Math.trunc(seconds));
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  return hours > 0 ? `${hours}:${two(minutes)}:${two(whole % 60)}` : `${minutes}:${two(whole % 60)}`;
}

/** "7 d", "25 h", "61 min" or "30 s" */
export function periodText(seconds: number): string {
  // The lower bound keeps 0 from counting as "0 d", since 0 is divisible by every unit.
  const exactly = (unit: number) => seconds >= unit && seconds % unit === 0;
  if (exactly(86_400)) return `${seconds / 86_400} ${t('tg_unit_days')}`;
  if (exactly(3600)) return `${seconds / 3600} ${t('tg_unit_hours')}`;
  // Minutes are rounded, so 90 seconds become "2 min".
  return seconds >= 60 ? `${Math.round(seconds / 60)} ${t('tg_unit_minutes')}` : `${seconds} ${t('tg_unit_seconds')}`;
}
