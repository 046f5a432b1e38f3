import type { LinkRef } from '../../core/link-targets';
import type { td, TgAccount } from '../../tg-core';
import { Pressable, Text, View } from '../../ui/kit';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { pressButton } from './press-button';

export interface ReplyMarkupProps {
  account: TgAccount;
  message: td.message;
  onLink: (link: LinkRef) => void;
}

/** The buttons that a bot put under its message. */
export function ReplyMarkup({ account: { client }, message, onLink }: ReplyMarkupProps) {
  const { accent, accentText, border, surface } = useTheme();
  const { reply_markup: markup } = message;
  if (markup?.['@type'] !== 'replyMarkupInlineKeyboard') return null;
  return (
    <View style={{ gap: 4, marginTop: 4 }}>
      {markup.rows.map((row, at) => (
        <View key={at} style={{ flexDirection: 'row', gap: 4 }}>
          {row.map(({ text, type }, column) => (
            <Pressable
              key={column}
              disabled={type['@type'] === 'inlineKeyboardButtonTypeDisabled'}
              onPress={() => void pressButton({ client, message, onLink }, type)}
              style={({ focused }) => ({
                flex: 1,
                alignItems: 'center',
                padding: '8px 10px',
                border: `1px solid ${border}`,
                borderRadius: 10,
                backgroundColor: surface,
                ...focusRing(focused, accent),
              })}
            >
              <Text lines={1} style={{ maxWidth: '100%', color: accentText, fontSize: TYPE.preview, fontWeight: 600 }}>
                {text}
              </Text>
            </Pressable>
          ))}
        </View>
      ))}
    </View>
  );
}
