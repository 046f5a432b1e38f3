import { useLayoutEffect } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { arrowKeys } from '../../arrow-keys';
import { clearWindow } from '../../escape-layers';
import { FocusLayer } from '../../focus-layer';
import { Icon } from '../../icon';
import { Pressable, Text, View } from '../../kit';
import { rowStyle, instantFill, useTheme } from '../../theme';
import { ICON_SIZE, RADIUS, SIZE, TYPE } from '../../tokens';
import { useStore } from '../../use-store';
import { useNarrowWindow } from '../../window-size';
import type { RouteRef } from '../../nav';
import { addTelegram } from '../sidebar/sidebar-add-account';
import { sectionOf, settingsSections } from './settings-sections';
import { closeSettings, openSettings, shell } from '../shell-store';
import { TreeHost } from '../tree-host';

/** All settings in one card over the window, while a settings route is open. */
export function SettingsHost() {
  const route = useStore(shell, (state) => state.settings);
  return route && <SettingsModal route={route} />;
}

function SettingsModal({ route }: { route: RouteRef }) {
  useLocale();
  const { scrim, line, panel, shadow } = useTheme();
  useLayoutEffect(clearWindow, []);
  return (
    <FocusLayer
      role="dialog"
      aria-modal
      aria-label={t('settings_title')}
      style={{ position: 'absolute', inset: 0, zIndex: 20, alignItems: 'center', justifyContent: 'center' }}
    >
      <div
        role="button"
        aria-label={t('cancel')}
        onClick={closeSettings}
        style={{ position: 'absolute', inset: 0, backgroundColor: scrim }}
      />
      <View
        data-testid="settings-card"
        style={{
          flexDirection: 'row',
          width: `min(${SIZE.settings.width}px, 100vw - 32px)`,
          height: `min(${SIZE.settings.height}px, 100vh - 32px)`,
          maxHeight: 'calc(100% - 16px)',
          border: `1px solid ${line}`,
          borderRadius: RADIUS.card,
          backgroundColor: panel,
          boxShadow: `0 20px 60px ${shadow}`,
          overflow: 'hidden',
        }}
      >
        <Sections selected={sectionOf(route.name)} />
        <View role="tabpanel" style={{ flex: 1 }}>
          <TreeHost
            // A press on the current section changes nothing: its pages stay open.
            key={JSON.stringify(route)}
            tree="settings"
            route={route}
            onClose={closeSettings}
            closeLabel={t('cancel')}
          />
        </View>
      </View>
    </FocusLayer>
  );
}

function Sections({ selected }: { selected: string | null }) {
  const { panel2, line, text, muted, accent, accentFill, onAccent, hover } = useTheme();
  const biometric = useStore(services().session.state, (state) => state.biometric.available);
  const narrow = useNarrowWindow();
  return (
    <View
      role="tablist"
      aria-orientation="vertical"
      aria-label={t('settings_sections')}
      onKeyDown={arrowKeys('tab')}
      style={{
        flex: 'none',
        gap: 2,
        width: narrow ? 64 : SIZE.settings.nav,
        padding: 10,
        overflowY: 'auto',
        borderRight: `1px solid ${line}`,
        backgroundColor: panel2,
      }}
    >
      {!narrow && (
        <Text aria-hidden style={{ padding: '8px 10px 12px', fontSize: TYPE.title, fontWeight: 700, color: text }}>
          {t('settings_title')}
        </Text>
      )}
      {settingsSections(biometric).map(({ name, label, icon }, at) => {
        const current = name === selected;
        return (
          <Pressable
            key={name}
            role="tab"
            aria-selected={current}
            tabIndex={current || (selected === null && at === 0) ? 0 : -1}
            aria-label={t(label)}
            title={narrow ? t(label) : undefined}
            onPress={() => (name === 'TgAccounts' ? void addTelegram() : openSettings({ name }))}
            style={({ hovered, focused }) => ({
              ...rowStyle(focused, current ? onAccent : accent),
              justifyContent: narrow ? 'center' : 'flex-start',
              gap: 10,
              height: 40,
              padding: '0 10px',
              borderRadius: 9,
              backgroundColor: hovered ? hover : 'transparent',
              ...(current && instantFill(accentFill)),
            })}
          >
            <Icon name={icon} size={ICON_SIZE.list} color={current ? onAccent : muted} />
            {!narrow && (
              <Text lines={1} style={{ fontSize: 14, fontWeight: 600, color: current ? onAccent : text }}>
                {t(label)}
              </Text>
            )}
          </Pressable>
        );
      })}
    </View>
  );
}
