import { t } from '../../../i18n';
import { ton } from '../../../tg-core';
import { StickerView } from '../../stickers/sticker-view';
import type { PropsOf } from '../props';
import { Card, Line } from './card';

export function StakeDiceContent({ account, content }: PropsOf<'messageStakeDice'>) {
  const { value, prize_gram_amount: prize } = content;
  const dice = content.final_state ?? content.initial_state;
  const stake = ton(content.stake_gram_amount);
  return (
    <Card>
      {dice?.['@type'] === 'diceStickersRegular' && <StickerView account={account} sticker={dice.sticker} size={120} loop={false} />}
      <Line>{value > 0 && prize >= 0 ? t('tg_stake_dice_result', { stake, prize: ton(prize) }) : t('tg_stake_dice', { stake })}</Line>
      {value > 0 && <Line muted>{t('tg_dice_value', { value })}</Line>}
    </Card>
  );
}
