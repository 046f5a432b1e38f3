import { useState } from 'react';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Column } from '../../ui/column';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { Button, Field, Hint, Screen } from '../../ui/screen-kit';
import { composeBus } from '../sending/compose-bus';
import { stripFormatting } from '../messages/formatting';
import { clampQuote } from '../messages/payload';
import { messageOf, type MessageRoute } from './about-message';

/** Lets the user select a part of a message and reply to it. */
export function QuoteScreen({ route, navigation }: ScreenProps<MessageRoute>) {
  useLocale();
  useScreenOptions({ title: t('quote_title') });
  const [selected, select] = useState('');
  const found = messageOf(route.params);
  const payload = found?.message.payload;
  if (!found || payload?.t !== 'text') {
    return (
      <Screen>
        <Hint>{t('quote_gone')}</Hint>
      </Screen>
    );
  }
  const quote = clampQuote(selected);
  const answer = () => {
    composeBus.reply({ conversation: found.conversation, messageId: found.message.id, quote });
    navigation.goBack();
  };
  return (
    <Screen>
      <Column>
        <Field
          label={t('quote_hint')}
          value={stripFormatting(payload.text)}
          rows={10}
          autoFocus
          inputMode="none"
          // A read-only field has no caret, so the user could not select text with the keyboard.
          onText={() => {}}
          onBeforeInput={(event) => event.preventDefault()}
          onSelect={({ currentTarget: { value, selectionStart, selectionEnd } }) =>
            select(value.slice(selectionStart ?? 0, selectionEnd ?? 0))
          }
        />
        <Button title={t('reply_with_quote')} disabled={quote === null} onPress={answer} />
      </Column>
    </Screen>
  );
}
