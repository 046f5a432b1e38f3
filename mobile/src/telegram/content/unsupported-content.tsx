import { t } from '../../i18n';
import type { td, TgAccount } from '../../tg-core';
import { Pressable, Text } from '../../ui/kit';
import { CODE_FONT } from '../../ui/message-text';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { hasLink, openInTelegram } from './open-in-telegram';

export interface UnsupportedContentProps {
  account: TgAccount;
  message: td.message;
  /** Set if the content is supported, but could not be rendered. */
  failed?: boolean;
}

/** A placeholder for content that can't be shown, with a link to the message in Telegram. */
export function UnsupportedContent({ account, message, failed = false }: UnsupportedContentProps) {
  const { accent, accentText, muted } = useTheme();
  const linked = hasLink(account, message);
  const type = (message.content as td.MessageContent | undefined)?.['@type'] ?? '?';
  return (
    <>
      <Pressable
        role="link"
        disabled={!linked}
        onPress={() => void openInTelegram(account, message)}
        style={({ focused }) => ({ ...focusRing(focused, accent), borderRadius: 4 })}
      >
        <Text style={{ color: muted, fontSize: TYPE.message, fontStyle: 'italic' }}>
          {t(failed ? 'tg_content_failed' : 'tg_not_supported')}
          {linked && <span style={{ color: accentText }}> {t('tg_open_in_telegram')}</span>}
        </Text>
      </Pressable>
      <Text style={{ color: muted, fontFamily: CODE_FONT, fontSize: 11, userSelect: 'text' }}>{t('tg_unsupported_type', { type })}</Text>
    </>
  );
}
