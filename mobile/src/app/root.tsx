import { useDeferredValue, useEffect, useLayoutEffect } from 'react';
import { LockedGroupCall } from '../calls/screens';
import { services } from '../core/services';
import type { SessionPhase } from '../core/session-state';
import { t } from '../i18n';
import { useLocale } from '../i18n/use-locale';
import { CallAbove } from '../ui/desktop/call-layer';
import { DesktopShell } from '../ui/desktop/desktop-shell';
import { listenSettingsMenu } from '../ui/desktop/settings/settings-menu';
import { AuthCard } from '../ui/desktop/sign-in/auth-card';
import { BiometricOfferScreen } from '../ui/desktop/sign-in/biometric-offer-screen';
import { CodeScreen } from '../ui/desktop/sign-in/code-screen';
import { PasswordChangeScreen } from '../ui/desktop/sign-in/password-change-screen';
import { RecoveryCodesScreen } from '../ui/desktop/sign-in/recovery-codes-screen';
import { SignInScreen } from '../ui/desktop/sign-in/sign-in-screen';
import { UnlockScreen } from '../ui/desktop/sign-in/unlock-screen';
import { TitleBar } from '../ui/desktop/title-bar';
import { View } from '../ui/kit';
import { ScreenBoundary } from '../ui/screen-boundary';
import { Button, Hint, Screen } from '../ui/screen-kit';
import { Spinner } from '../ui/spinner';
import { colorsOf, cssVariables, useScheme } from '../ui/theme';
import { FONT_STACK, type ColorScheme } from '../ui/tokens';
import { useStore } from '../ui/use-store';
import { onNavigationReady } from './push';

/** The window below its title bar: the main view once the user's key is open, before that the current step of the sign-in. */
export function Root() {
  const locale = useLocale();
  const currentPhase = useStore(services().session.state, (state) => state.phase);
  // While the main view renders in the background, the last sign-in step stays visible. The recovery codes can't stay, as they are already
  // deleted. Every other change of phase, such as a lock, shows immediately.
  const deferredPhase = useDeferredValue(currentPhase);
  const phase = currentPhase === 'ready' && deferredPhase !== 'recovery_codes' ? deferredPhase : currentPhase;
  const scheme = useScheme();
  useEffect(listenSettingsMenu, []);
  useLayoutEffect(() => paintPage(scheme), [scheme]);
  useLayoutEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  return (
    <View style={{ flex: 1, backgroundColor: colorsOf(scheme).bg }}>
      <TitleBar />
      {phase === 'ready' ? (
        <DesktopShell onNavigationReady={onNavigationReady} />
      ) : (
        <View style={{ flex: 1 }}>
          <AuthCard>
            <ScreenBoundary key={phase} name="auth">
              <PhaseScreen phase={phase} />
            </ScreenBoundary>
          </AuthCard>
          {phase === 'locked' && <LockedGroupCall />}
          {phase === 'locked' && <CallAbove locked />}
        </View>
      )}
    </View>
  );
}

function PhaseScreen({ phase }: { phase: SessionPhase }) {
  useEffect(() => {
    // The focus was lost with the previous screen. Without a new one, a screen reader would not announce this screen.
    if (document.activeElement === document.body) document.querySelector('h1')?.focus();
  }, []);
  switch (phase) {
    case 'starting':
      return <Starting />;
    case 'offline':
      return <Offline />;
    case 'two_factor':
    case 'two_factor_setup':
      return <CodeScreen setup={phase === 'two_factor_setup'} />;
    case 'recovery_codes':
      return <RecoveryCodesScreen />;
    case 'password_change':
      return <PasswordChangeScreen />;
    case 'locked':
      return <UnlockScreen />;
    case 'offer_biometrics':
      return <BiometricOfferScreen />;
    default:
      return <SignInScreen />;
  }
}

const Starting = () => (
  <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
    <Spinner size={28} color={colorsOf(useScheme()).muted} label={t('loading')} />
  </View>
);

const Offline = () => (
  <Screen>
    <Hint>{t('error_network')}</Hint>
    <Button title={t('retry')} onPress={() => void services().session.start()} />
  </Screen>
);

/** Gives the global style sheet and the browser's own controls the colours of the current theme. */
function paintPage(scheme: ColorScheme) {
  const { style } = document.documentElement;
  style.colorScheme = scheme;
  style.setProperty('--font', FONT_STACK);
  for (const [name, colour] of Object.entries(cssVariables(scheme))) style.setProperty(name, colour);
}
