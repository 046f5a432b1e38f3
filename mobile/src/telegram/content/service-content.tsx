import { useLocale } from '../../i18n/use-locale';
import { accountNames, serviceLine, serviceText, type td, type TgAccount } from '../../tg-core';
import { Text } from '../../ui/kit';
import { TYPE } from '../../ui/tokens';

/** What happened in the chat, as a sentence. */
export function ServiceContent({ account, message }: { account: TgAccount; message: td.message }) {
  useLocale();
  return (
    <Text style={{ fontSize: TYPE.preview, overflowWrap: 'anywhere' }}>{serviceText(serviceLine(message, accountNames(account)))}</Text>
  );
}
