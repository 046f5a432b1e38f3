import { useEffect } from 'react';
import { bridge } from '../../desktop/bridge';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Text, View } from '../kit';
import { useTheme } from '../theme';
import { SIZE } from '../tokens';

// Room for the system's window buttons, which are drawn over the page.
const MAC = { paddingLeft: SIZE.systemButtons.mac, paddingRight: 12 };
const WINDOWS = { paddingLeft: 12, paddingRight: SIZE.systemButtons.windows };

/** The window's title bar, by which the window can be dragged. */
export function TitleBar() {
  useLocale();
  const { titleBar: color, titleBarText: symbol } = useTheme();
  useEffect(() => {
    try {
      bridge().ui.setTitleBarTheme({ color, symbol });
    } catch {
      // On failure only the window buttons keep their old colours.
    }
  }, [color, symbol]);
  return (
    <View
      data-testid="title-bar"
      className="drag-region"
      style={{
        ...(platform() === 'darwin' ? MAC : WINDOWS),
        flex: 'none',
        height: SIZE.titleBar,
        backgroundColor: color,
        alignItems: 'center',
        justifyContent: 'center',
        userSelect: 'none',
      }}
    >
      <Text lines={1} style={{ maxWidth: '100%', fontSize: 13, fontWeight: 600, color: symbol }}>
        {t('app_name')}
      </Text>
    </View>
  );
}

function platform(): string {
  try {
    return bridge().platform;
  } catch {
    return '';
  }
}
