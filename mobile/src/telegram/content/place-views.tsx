import { safeTarget } from '../../core/link-targets';
import { t } from '../../i18n';
import type { td } from '../../tg-core';
import { Icon, type IconName } from '../../ui/icon';
import { Pressable, Text, View } from '../../ui/kit';
import { confirmOpenLink, confirmOpenTarget } from '../../ui/open-link';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';

const Head = ({ icon, children }: { icon: IconName; children: string }) => {
  const { text, accent } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 6 }}>
      <Icon name={icon} size={14} color={accent} />
      <Text style={{ color: text, fontSize: TYPE.name, fontWeight: 600, overflowWrap: 'anywhere' }}>{children}</Text>
    </View>
  );
};

function LinkLine({ children, onPress }: { children: string; onPress: () => void }) {
  const { accent, accentText } = useTheme();
  return (
    <Pressable role="link" onPress={onPress} style={({ focused }) => ({ ...focusRing(focused, accent), borderRadius: 4 })}>
      <Text style={{ color: accentText, fontSize: TYPE.preview }}>{children}</Text>
    </Pressable>
  );
}

export function ContactView({ contact }: { contact: td.contact }) {
  const number = contact.phone_number.replace(/^\+/, '');
  const name = [contact.first_name, contact.last_name].filter(Boolean).join(' ');
  return (
    <View style={{ gap: 4 }}>
      <Head icon="user">{name}</Head>
      {number && (
        <LinkLine onPress={() => confirmOpenTarget(safeTarget({ kind: 'phone', number: `+${number}` }))}>
          {`+${number} · ${t('tg_media_call')}`}
        </LinkLine>
      )}
    </View>
  );
}

export interface LocationViewProps {
  location: td.location;
  title: string;
  address: string;
}

/** A location with a link to its map. The link is a web page, as the shell doesn't open other types of map links. */
export function LocationView({ location: { latitude, longitude }, title, address }: LocationViewProps) {
  const { muted } = useTheme();
  const place = `mlat=${latitude}&mlon=${longitude}#map=16/${latitude}/${longitude}`;
  return (
    <View style={{ gap: 4 }}>
      <Head icon="map-pin">{title || `${latitude.toFixed(5)}, ${longitude.toFixed(5)}`}</Head>
      {address && <Text style={{ color: muted, fontSize: TYPE.preview }}>{address}</Text>}
      <LinkLine onPress={() => confirmOpenLink(`https://www.openstreetmap.org/?${place}`)}>{t('tg_media_open_map')}</LinkLine>
    </View>
  );
}
