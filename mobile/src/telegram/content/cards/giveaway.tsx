import { formatDateTime } from '../../../core/labels';
import { t } from '../../../i18n';
import { accountNames, stars, userName, type td, type TgAccount } from '../../../tg-core';
import { StickerView } from '../../stickers/sticker-view';
import { OpenInTelegramButton } from '../open-in-telegram';
import type { PropsOf } from '../props';
import { Card, CardHead, Line } from './card';

const joined = (names: readonly (string | undefined)[]): string => names.filter(Boolean).join(', ');

function prizeText(prize: td.GiveawayPrize, count: number): string {
  if (prize['@type'] === 'giveawayPrizePremium') return t('tg_giveaway_premium', { count, months: prize.month_count });
  return t('tg_giveaway_stars', { amount: stars(prize.star_count), count });
}

export const PrizeSticker = ({ account, sticker }: { account: TgAccount; sticker: td.sticker | undefined }) =>
  sticker && <StickerView account={account} sticker={sticker} size={96} loop={false} />;

export function GiveawayContent({ account, message, content }: PropsOf<'messageGiveaway'>) {
  const { prize, winner_count, sticker, parameters } = content;
  const titleOf = (chat_id: number) => accountNames(account)({ '@type': 'messageSenderChat', chat_id });
  const countries = joined(parameters.country_codes);
  return (
    <Card>
      <PrizeSticker account={account} sticker={sticker} />
      <CardHead icon="star">{t('tg_giveaway')}</CardHead>
      <Line>{prizeText(prize, winner_count)}</Line>
      <Line>{parameters.prize_description}</Line>
      <Line muted>{joined([parameters.boosted_chat_id, ...parameters.additional_chat_ids].map(titleOf))}</Line>
      {parameters.only_new_members && <Line muted>{t('tg_giveaway_new_only')}</Line>}
      {countries && <Line muted>{t('tg_giveaway_countries', { list: countries })}</Line>}
      <Line muted>{t('tg_giveaway_date', { date: formatDateTime(parameters.winners_selection_date) })}</Line>
      <OpenInTelegramButton account={account} message={message} title={t('tg_giveaway_join')} />
    </Card>
  );
}

export function GiveawayWinnersContent({ account, content }: PropsOf<'messageGiveawayWinners'>) {
  const { prize, winner_count: count, winner_user_ids, unclaimed_prize_count: unclaimed } = content;
  const names = joined(winner_user_ids.map((id) => userName(account.core.users.get(id))));
  const winners = names ? t('tg_giveaway_winners', { count, names }) : t('tg_giveaway_winners_count', { count });
  return (
    <Card>
      <CardHead icon="star">{t('tg_giveaway_results')}</CardHead>
      <Line>{prizeText(prize, count)}</Line>
      <Line>{content.prize_description}</Line>
      {content.was_refunded ? <Line muted>{t('tg_giveaway_refunded')}</Line> : <Line>{winners}</Line>}
      {unclaimed > 0 && <Line muted>{t('tg_giveaway_unclaimed', { count: unclaimed })}</Line>}
      <Line muted>{formatDateTime(content.actual_winners_selection_date)}</Line>
    </Card>
  );
}
