import { use, useEffect, useLayoutEffect, useRef } from 'react';
import { t } from '../../i18n';
import { FocusLayer } from '../focus-layer';
import { View } from '../kit';
import { motionMs, useTheme } from '../theme';
import { CoveredContext } from '../stack';
import { MOTION, SIZE } from '../tokens';
import { useStore } from '../use-store';
import { registerPanel } from './panel-focus';
import { closePanel, shell } from './shell-store';
import { TreeHost } from './tree-host';

/** The right panel: a chat's info, a thread or another screen that belongs to the chat. */
export function PanelHost({ beside }: { beside: boolean }) {
  const { panel, line, shadow } = useTheme();
  const route = useStore(shell, (state) => state.panel);
  const isAside = useStore(shell, (state) => state.aside !== null);
  const shown = route !== null && (beside || !isAside);
  const isCovered = use(CoveredContext);
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!shown || beside) return;
    const from = { transform: `translateX(${SIZE.panel.width}px)` };
    box.current!.animate([from, { transform: 'none' }], { duration: motionMs(MOTION.panel), easing: 'ease-out' });
  }, [shown, beside]);
  useEffect(() => registerPanel(() => box.current?.querySelector('h1') ?? null), []);
  if (!route) return null;
  return (
    <View
      ref={box}
      role="complementary"
      aria-label={t('shell_info')}
      data-testid="right-panel"
      style={{
        flex: 'none',
        ...(!shown && { display: 'none' }),
        width: SIZE.panel.width,
        // The sidebar's rail stays visible even in the narrowest windows.
        maxWidth: `calc(100% - ${SIZE.sidebar.rail}px)`,
        borderLeft: `1px solid ${line}`,
        backgroundColor: panel,
        ...(!beside && { position: 'absolute', insetBlock: 0, right: 0, zIndex: 5, boxShadow: `-6px 0 24px ${shadow}` }),
      }}
    >
      <FocusLayer modal={false} style={{ flex: 1 }}>
        <CoveredContext value={isCovered || !shown}>
          <TreeHost
            // A new route starts a fresh stack.
            key={JSON.stringify(route)}
            tree="panel"
            route={route}
            onClose={closePanel}
            closeLabel={t('shell_close_panel')}
          />
        </CoveredContext>
      </FocusLayer>
    </View>
  );
}
