import type { ReactNode } from 'react';
import type { td } from '../../../tg-core';
import { Icon, type IconName } from '../../../ui/icon';
import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { EntityText } from '../entity-text';
import type { ContentProps } from '../props';

/** The layout of structured content, such as an invoice or a checklist. */
export const Card = ({ children }: { children: ReactNode }) => (
  <View style={{ gap: 4, width: 280, maxWidth: '100%', overflowWrap: 'anywhere' }}>{children}</View>
);

export function CardHead({ icon, children }: { icon: IconName; children: string }) {
  const { text, accent } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 6 }}>
      <Icon name={icon} size={16} color={accent} />
      <Text style={{ color: text, fontSize: TYPE.name, fontWeight: 700 }}>{children}</Text>
    </View>
  );
}

/** A line of plain text. Renders nothing if it is empty. */
export function Line({ muted = false, children }: { muted?: boolean; children: string }) {
  const colors = useTheme();
  return children && <Text style={{ color: muted ? colors.muted : colors.text, fontSize: 14, lineHeight: '19px' }}>{children}</Text>;
}

/** A formatted text of the card. Renders nothing if it is empty. */
export const CardText = ({ text, account, onLink }: Pick<ContentProps, 'account' | 'onLink'> & { text: td.formattedText | undefined }) =>
  text?.text ? <EntityText text={text} account={account} onLink={onLink} /> : null;
