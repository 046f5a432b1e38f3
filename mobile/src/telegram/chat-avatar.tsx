import { localUri } from '../desktop/files-address';
import type { td, TgAccount } from '../tg-core';
import { Avatar } from '../ui/avatar';
import { View } from '../ui/kit';
import { ReceivedPicture } from '../ui/received-picture';
import { SIZE } from '../ui/tokens';
import { COVER } from './content/media-box';
import { useFile } from './files/use-file';
import { useTelegram } from './hooks';
import { SourceMark } from './source-mark';

export interface TgChatAvatarProps {
  accountKey: string;
  chatId: number;
  title: string;
  /** The id of the chat's small photo. */
  photoFile: number | null;
  minithumbnail: string | null;
  secret?: boolean;
  size?: number;
  /** Whether to show Telegram's badge. */
  mark?: boolean;
  ring?: string | undefined;
}

/** The avatar of a Telegram chat. Until the photo is loaded, it shows the tiny thumbnail that comes with the chat, or the initials. */
export function TgChatAvatar({
  accountKey,
  chatId,
  title,
  photoFile,
  minithumbnail,
  secret = false,
  size = 48,
  mark = true,
  ring,
}: TgChatAvatarProps) {
  const account = useTelegram().accounts?.get(accountKey);
  const file = photoFile === null ? undefined : (account?.chats.chats.get(chatId)?.photo?.small ?? account?.core.files.get(photoFile));
  return (
    <View style={{ flex: 'none', width: size, height: size }}>
      <View aria-hidden style={{ width: size, height: size, borderRadius: '50%', overflow: 'hidden' }}>
        {minithumbnail ? (
          <img
            src={`data:image/jpeg;base64,${minithumbnail}`}
            alt=""
            draggable={false}
            style={{ width: size, height: size, objectFit: 'cover', filter: 'blur(2px)', transform: 'scale(1.1)' }}
          />
        ) : (
          <Avatar photo={null} name={title} seed={`${accountKey}:${chatId}`} size={size} />
        )}
        {account && file && <Photo account={account} file={file} />}
      </View>
      {mark && (
        <SourceMark variant="badge" size={size >= SIZE.avatarPhone ? SIZE.markPhone : SIZE.markDesktop} secret={secret} ring={ring} />
      )}
    </View>
  );
}

function Photo({ account, file }: { account: TgAccount; file: td.file }) {
  const { path } = useFile(account, file, 'photo');
  return path !== null && <ReceivedPicture src={localUri(path)} style={COVER} />;
}
