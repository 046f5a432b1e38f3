import { t } from '../../../i18n';
import { OpenInTelegramButton } from '../open-in-telegram';
import { openViewer } from '../open-viewer';
import { PhotoView } from '../photo-view';
import type { PropsOf } from '../props';
import { Card, CardHead, Line, CardText } from './card';

export function GameContent({ account, message, content: { game }, onLink }: PropsOf<'messageGame'>) {
  return (
    <Card>
      <PhotoView account={account} photo={game.photo} spoiler={false} onOpen={() => openViewer(account, message)} />
      <CardHead icon="play">{game.title}</CardHead>
      {game.text.text ? <CardText text={game.text} account={account} onLink={onLink} /> : <Line>{game.description}</Line>}
      <OpenInTelegramButton account={account} message={message} title={t('tg_game_play')} />
    </Card>
  );
}
