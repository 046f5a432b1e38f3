import { useState } from 'react';
import { t } from '../i18n';
import { Avatar } from '../ui/avatar';
import { SourceBadge } from '../ui/rows';
import { Text } from '../ui/kit';
import { useTheme } from '../ui/theme';

/** A camera icon. */
export const IgIcon = ({ size = 20, color }: { size?: number; color: string }) => (
  <svg aria-hidden width={size} height={size} viewBox="0 0 24 24" fill="none" stroke={color} strokeWidth={1.6}>
    <rect x={3} y={6} width={18} height={14} rx={3} />
    <path d="M8.5 6l1.4-2h4.2l1.4 2" strokeLinejoin="round" />
    <circle cx={12} cy={13} r={3.4} />
  </svg>
);

export interface IgSourceMarkProps {
  /** The account's user name with an "@" in front. */
  account?: string | null;
  variant?: 'text' | 'badge';
  size?: number;
  ring?: string | undefined;
  /** The maximum number of lines. The warning comes last in the text, so allow two where there is room. */
  lines?: number;
}

/** Tells the user that something comes from Instagram, and so isn't end-to-end encrypted. */
export function IgSourceMark({ account = null, variant = 'text', size = 18, ring, lines = 1 }: IgSourceMarkProps) {
  const { muted, onAccent } = useTheme();
  const label = account === null ? t('ig_mark') : t('ig_mark_account', { account });
  if (variant === 'badge')
    return (
      <SourceBadge size={size} ring={ring} label={label}>
        <IgIcon size={Math.round(0.6 * size)} color={onAccent} />
      </SourceBadge>
    );
  return (
    <Text lines={lines} style={{ fontSize: 11, fontWeight: 600, color: muted }}>
      {label}
    </Text>
  );
}

/** A profile picture from Instagram. Shows initials if there is none or it doesn't load. */
export function IgAvatar({ url, name, size }: { url: string | null; name: string; size: number }) {
  const [failed, setFailed] = useState(false);
  if (!url || failed) return <Avatar photo={null} name={name || '?'} seed={name} size={size} />;
  return (
    <img
      src={url}
      alt=""
      draggable={false}
      onError={() => setFailed(true)}
      style={{ flex: 'none', width: size, height: size, borderRadius: '50%', objectFit: 'cover' }}
    />
  );
}
