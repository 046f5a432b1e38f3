import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Text, View } from '../kit';
import { useTheme } from '../theme';
import { Wallpaper } from '../wallpaper';
import { isMac, shortcutRows } from './shortcuts';

/** The pane while no chat is open: a hint and the shortcuts. */
export function EmptyPane() {
  useLocale();
  const { text, muted, line, panel, dateChip } = useTheme();
  return (
    <Wallpaper style={{ flex: 1, overflowY: 'auto' }}>
      <View style={{ flex: '1 0 auto', alignItems: 'center', justifyContent: 'center', gap: 16, padding: 24 }}>
        <Text
          style={{
            padding: '6px 14px',
            border: `1px solid ${line}`,
            borderRadius: 14,
            backgroundColor: dateChip,
            fontSize: 15,
            fontWeight: 600,
            color: text,
          }}
        >
          {t('shell_select_chat')}
        </Text>
        <dl
          aria-label={t('shell_hotkeys')}
          style={{
            boxSizing: 'border-box',
            display: 'grid',
            gridTemplateColumns: 'minmax(96px, auto) 1fr',
            alignItems: 'center',
            gap: '10px 12px',
            minWidth: 'min(300px, 100%)',
            margin: 0,
            padding: 16,
            border: `1px solid ${line}`,
            borderRadius: 16,
            backgroundColor: panel,
          }}
        >
          {shortcutRows(isMac()).map(({ keys, label }) => (
            <div key={label} style={{ display: 'contents' }}>
              <dt
                style={{
                  padding: '3px 6px',
                  borderStyle: 'solid',
                  borderColor: line,
                  borderWidth: '1px 1px 2px',
                  borderRadius: 5,
                  fontSize: 10,
                  textAlign: 'center',
                  whiteSpace: 'nowrap',
                  color: muted,
                }}
              >
                {keys}
              </dt>
              <dd style={{ margin: 0, fontSize: 13, color: text }}>{t(label)}</dd>
            </div>
          ))}
        </dl>
      </View>
    </Wallpaper>
  );
}
