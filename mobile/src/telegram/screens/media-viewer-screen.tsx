import { useEffect, useMemo, useState } from 'react';
import { services } from '../../core/services';
import { localUri } from '../../desktop/files-address';
import { windowShown } from '../../desktop/window-shown';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { bestPhoto, isOriginal } from '../../tg-core/content';
import { canExport, viewerMedia, type td, type TgAccount } from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { MediaFile, MediaNotice } from '../../ui/media-file';
import { Spinner } from '../../ui/spinner';
import { useIsScreenVisible, useNavigation, useScreenOptions, type ScreenProps } from '../../ui/stack';
import { HeaderButton } from '../../ui/stack-header';
import { useTheme } from '../../ui/theme';
import { MEDIA, TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { showFailure } from '../chat/open-chat';
import { percentOf } from '../content/media-box';
import { useOpened } from '../content/use-opened';
import { useFile } from '../files/use-file';
import { useAccount } from '../hooks';

const WIDTH = 2000;

interface Params {
  account: string;
  chat: number;
  message: number;
  /** The index of the picture or video in the message. */
  media?: number;
}

/** One picture or video of a message, as large as the pane. */
export function TgMediaViewerScreen({ route: { params } }: ScreenProps<Params>) {
  useLocale();
  const account = useAccount(params.account);
  const message = useMessage(account, params.chat, params.message);
  return (
    <View style={{ flex: 1, backgroundColor: MEDIA.background }}>
      {account && message && (
        <Viewer key={`${params.chat}:${params.message}:${params.media}`} account={account} message={message} index={params.media ?? 0} />
      )}
    </View>
  );
}

async function wholeMessage({ client }: TgAccount, chat_id: number, message_id: number): Promise<td.message> {
  const message = await client.invoke({ '@type': 'getMessage', chat_id, message_id });
  const { content } = message;
  if (content['@type'] !== 'messageRichMessage' || content.message.is_full) return message;
  const full = await client.invoke({ '@type': 'getFullRichMessage', chat_id, message_id }).catch(() => content.message);
  return { ...message, content: { ...content, message: full } };
}

function useMessage(account: TgAccount | undefined, chat: number, id: number): td.message | null {
  const [found, setFound] = useState<{ by: TgAccount; id: number; message: td.message } | null>(null);
  useEffect(() => {
    if (!account) return;
    let cancelled = false;
    const show = (message: td.message) => !cancelled && setFound({ by: account, id, message });
    wholeMessage(account, chat, id).then(show, () => {});
    const stop = account.client.onUpdate((update) => {
      // The message was opened while it was being sent. Show the sent one, as the local file is deleted soon.
      if (update['@type'] === 'updateMessageSendSucceeded' && update.old_message_id === id && update.message.chat_id === chat)
        show(update.message);
    });
    return () => {
      cancelled = true;
      stop();
    };
  }, [account, chat, id]);
  // `found` may still be the previous message, or come from before a restart of TDLib, which gives files new ids.
  return found?.by === account && found?.id === id && found.message.chat_id === chat ? found.message : null;
}

/** Whether the content of a message disappears after it was opened. */
const selfDestructs = ({ self_destruct_type, content }: td.message) =>
  Boolean(self_destruct_type) || ('is_secret' in content && content.is_secret);

/** Whether the update removes the content of such a message. In a secret chat the whole message is deleted. */
const removesContent = (update: td.AnyUpdate, message: td.message): boolean =>
  selfDestructs(message) &&
  'chat_id' in update &&
  update.chat_id === message.chat_id &&
  (update['@type'] === 'updateMessageContent'
    ? update.message_id === message.id && update.new_content['@type'] !== message.content['@type']
    : update['@type'] === 'updateDeleteMessages' && update.is_permanent && update.message_ids.includes(message.id));

function Viewer({ account, message, index }: { account: TgAccount; message: td.message; index: number }) {
  const { accent } = useTheme();
  const media = viewerMedia(message.content, index);
  const photo = media !== null && 'photo' in media;
  const file = useFile(account, media && ('photo' in media ? bestPhoto(media.photo.sizes, WIDTH)?.photo : media.video), null);
  // The picture as the user has sent it, shown until the server's version is loaded.
  const original = useFile(account, media && 'photo' in media ? media.photo.sizes.find(isOriginal)?.photo : null, null);
  const { id, downloading, start } = file;
  const path = file.path ?? original.path;
  useEffect(() => {
    // Also for a file that is already here: TDLib then checks whether it still exists.
    if (id && !downloading) start();
  }, [id]);
  const navigation = useNavigation();
  const opened = useOpened(account, message);
  // The message counts as opened only when it is visible: after a slow download, the picture could otherwise disappear unseen.
  const isWindowShown = useStore(windowShown);
  const isShown = useIsScreenVisible() && isWindowShown && path !== null;
  useEffect(() => {
    if (isShown && selfDestructs(message)) opened.begin();
  }, [opened, isShown]);
  useEffect(() => account.client.onUpdate((update) => removesContent(update, message) && navigation.goBack()), [account, message]);

  const type = photo ? 'image/jpeg' : 'video/mp4';
  const shared = path !== null && canExport(message) ? localUri(path) : null;
  const right = useMemo(
    () =>
      shared && (
        <HeaderButton
          icon="share"
          label={t('tg_media_save')}
          color={accent}
          onPress={() => void services().files.share(shared, type).catch(showFailure)}
        />
      ),
    [shared, type, accent],
  );
  useScreenOptions({ right });
  if (id === 0) return <MediaNotice>{t('tg_media_unavailable')}</MediaNotice>;
  return (
    <>
      {path === null ? (
        <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center', gap: 12 }}>
          <Spinner size={36} color={MEDIA.text} label={t('media_opening')} />
          <Text style={{ color: MEDIA.text, fontSize: TYPE.preview }}>{percentOf(file)}</Text>
        </View>
      ) : (
        <MediaFile key={path} uri={localUri(path)} name={t(photo ? 'tg_preview_photo' : 'tg_preview_video')} type={type} />
      )}
      {!message.can_be_saved && <MediaNotice>{t('tg_media_protected')}</MediaNotice>}
    </>
  );
}
