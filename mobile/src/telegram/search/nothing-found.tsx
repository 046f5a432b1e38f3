import { t } from '../../i18n';
import { View } from '../../ui/kit';
import { Hint } from '../../ui/screen-kit';

/** Screen readers announce the text when it appears. For that, the empty region must exist before. */
export const NothingFound = ({ shown }: { shown: boolean }) => (
  <div role="status" style={{ display: 'contents' }}>
    {shown && (
      <View style={{ padding: '6px 14px' }}>
        <Hint>{t('tg_chat_search_nothing')}</Hint>
      </View>
    )}
  </div>
);
