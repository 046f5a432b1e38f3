import { Avatar } from '../ui/avatar';
import { View } from '../ui/kit';
import { SIZE } from '../ui/tokens';
import { SourceMark } from './source-mark';

export interface TgChatAvatarProps {
  accountKey: string;
  chatId: number;
  title: string;
  minithumbnail: string | null;
  secret?: boolean;
  size?: number;
  /** Whether Telegram's badge sits on it. */
  mark?: boolean;
  ring?: string | undefined;
}

/** A Telegram chat's picture: the tiny one that comes with the chat, or its initials. */
export function TgChatAvatar({
  accountKey,
  chatId,
  title,
  minithumbnail,
  secret = false,
  size = 48,
  mark = true,
  ring,
}: TgChatAvatarProps) {
  return (
    <View style={{ flex: 'none', width: size, height: size }}>
      {minithumbnail ? (
        <View aria-hidden style={{ width: size, height: size, borderRadius: '50%', overflow: 'hidden' }}>
          <img
            src={`data:image/jpeg;base64,${minithumbnail}`}
            alt=""
            draggable={false}
            style={{ width: size, height: size, objectFit: 'cover', filter: 'blur(2px)', transform: 'scale(1.1)' }}
          />
        </View>
      ) : (
        <Avatar photo={null} name={title} seed={`${accountKey}:${chatId}`} size={size} />
      )}
      {mark && (
        <SourceMark variant="badge" size={size >= SIZE.avatarPhone ? SIZE.markPhone : SIZE.markDesktop} secret={secret} ring={ring} />
      )}
    </View>
  );
}
