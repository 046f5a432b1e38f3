import { useLocale } from '../../i18n/use-locale';
import { accountNames, serviceLine, serviceText, type td, type TgAccount } from '../../tg-core';
import { Text } from '../../ui/kit';
import { TYPE } from '../../ui/tokens';

/** A service message as a sentence, such as "Anna joined the group". */
export function ServiceContent({ account, message }: { account: TgAccount; message: td.message }) {
  useLocale();
  return (
    <Text style={{ fontSize: TYPE.preview, overflowWrap: 'anywhere' }}>{serviceText(serviceLine(message, accountNames(account)))}</Text>
  );
}
