import { sizeLabel } from '../../core/labels';
import { safeThumb } from '../../crypto';
import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Pressable, Text, View, type PressableProps } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';
import type { MessageRow } from '../messages/records';
import { ReceivedPicture } from '../../ui/received-picture';

const PICTURE_WIDTH = 240;
/** The largest allowed ratio between a picture's sides. The sender's values are limited to it. */
const MOST = 4;

const ratioOf = (w: number | undefined, h: number | undefined) => (w && h ? Math.min(MOST, Math.max(1 / MOST, w / h)) : 4 / 3);

export interface AttachmentProps {
  message: Pick<MessageRow, 'payload'>;
  /** Absent where the file can't be opened. */
  onOpen?: (() => void) | undefined;
}

/** A picture's thumbnail, or a card with the name and size of any other file. */
export function Attachment({ message: { payload }, onOpen }: AttachmentProps) {
  const { accent, border, muted, text } = useTheme();
  if (payload?.t !== 'image' && payload?.t !== 'file') return null;
  const thumb = payload.t === 'image' ? safeThumb(payload.thumb) : null;
  if (thumb) {
    return (
      <Opener
        label={t('preview_photo')}
        onOpen={onOpen}
        style={{
          width: PICTURE_WIDTH,
          maxWidth: '100%',
          aspectRatio: ratioOf(payload.w, payload.h),
          borderRadius: RADIUS.bubble,
          overflow: 'hidden',
        }}
      >
        <ReceivedPicture src={thumb} />
      </Opener>
    );
  }
  return (
    <Opener
      label={payload.name}
      onOpen={onOpen}
      style={{
        flexDirection: 'row',
        alignItems: 'center',
        gap: 10,
        padding: 10,
        border: `1px solid ${border}`,
        borderRadius: RADIUS.bubble,
      }}
    >
      <Icon name="file" size={24} color={accent} />
      <View>
        <PreferredWidth width={144} />
        <Text lines={1} style={{ color: text, fontSize: TYPE.name, fontWeight: 600 }}>
          {payload.name}
        </Text>
        <Text style={{ color: muted, fontSize: TYPE.preview }}>{sizeLabel(payload.size)}</Text>
      </View>
    </Opener>
  );
}

/** Makes a column this wide if there is room. A `minWidth` would make it wider than a narrow bubble. */
export const PreferredWidth = ({ width }: { width: number }) => <div style={{ width, maxWidth: '100%' }} />;

interface OpenerProps {
  label: string;
  onOpen: (() => void) | undefined;
  style: PressableProps['style'] & object;
  children: React.ReactNode;
}

/** A button, or only a labelled picture if there is nothing to open. */
export function Opener({ label, onOpen, style, children }: OpenerProps) {
  const { accent } = useTheme();
  if (!onOpen) {
    return (
      <View role="img" aria-label={label} style={style as object}>
        {children}
      </View>
    );
  }
  return (
    <Pressable aria-label={label} onPress={onOpen} style={({ focused }) => ({ ...style, ...focusRing(focused, accent) })}>
      {children}
    </Pressable>
  );
}
