import { Component, useState, type ErrorInfo, type ReactNode } from 'react';
import { t } from '../i18n';
import { useLocale } from '../i18n/use-locale';
import { View } from './kit';
import { Button, Hint } from './screen-kit';
import { useTheme } from './theme';

const STACK_LINES = 12;

const failureText = (failure: unknown) => (failure instanceof Error ? `${failure.name}: ${failure.message}` : String(failure));

interface Props {
  /** Names the screen in the log. */
  name: string;
  onBack?: (() => void) | undefined;
  children?: ReactNode;
}
interface State {
  failed: boolean;
  details: string | null;
}

/** An error boundary: shows a card in place of a screen that fails to render. The rest of the window keeps working. */
export class ScreenBoundary extends Component<Props, State> {
  override state: State = { failed: false, details: null };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: true };
  }

  override componentDidCatch(failure: unknown, info: ErrorInfo) {
    const stack = (info.componentStack ?? '').trim();
    const text = failureText(failure);
    console.error(`[ScreenBoundary ${this.props.name}] ${text}\n${stack}`, failure);
    const lines = stack.split('\n').slice(0, STACK_LINES);
    this.setState({ details: [text, ...lines.map((line) => line.trim())].join('\n') });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <FailureCard
        details={this.state.details}
        onBack={this.props.onBack}
        onRetry={() => this.setState({ failed: false, details: null })}
      />
    );
  }
}

function FailureCard({ details, onBack, onRetry }: { details: string | null; onBack: Props['onBack']; onRetry: () => void }) {
  useLocale();
  const { panel, muted } = useTheme();
  const [shown, setShown] = useState(false);
  return (
    <View
      role="alert"
      style={{
        flex: 1,
        alignItems: 'center',
        justifyContent: 'safe center',
        gap: 12,
        padding: 24,
        overflowY: 'auto',
        backgroundColor: panel,
      }}
    >
      <Hint>{t('screen_failed')}</Hint>
      <Button title={t('screen_retry')} onPress={onRetry} />
      {onBack && <Button kind="link" title={t('back')} onPress={onBack} />}
      {details && !shown && <Button kind="link" title={t('screen_details')} onPress={() => setShown(true)} />}
      {details && shown && (
        <pre
          style={{
            maxWidth: '100%',
            margin: 0,
            fontSize: 11,
            whiteSpace: 'pre-wrap',
            overflowWrap: 'anywhere',
            userSelect: 'text',
            color: muted,
          }}
        >
          {details}
        </pre>
      )}
    </View>
  );
}
