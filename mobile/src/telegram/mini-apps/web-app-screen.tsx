import { useEffect, useId, useRef, useState, type RefObject } from 'react';
import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import type { TgAccount } from '../../tg-core';
import { Text, View } from '../../ui/kit';
import { Button, Hint } from '../../ui/screen-kit';
import { useScreenOptions, type ScreenProps } from '../../ui/stack';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { useAccount } from '../hooks';
import { openTelegramUrl } from '../links';
import { webAppAddress } from './address';
import { askPopup, Dialogs, confirmAndOpen } from './dialogs';
import { handleBridgeEvent, type MainButton, type WebAppHost } from './events';
import { webAppOrigin, type WebAppMessage } from './messages';
import { MiniAppFrame, type MiniAppFrameHandle } from './mini-app-frame';
import type { WebAppParams } from './open';
import { webAppTheme } from './theme';

/** The height of everything above and below a mini app in the window. */
const HEADER_AND_BUTTONS_PX = 140;
/** A longer text on the main button would push the close button out of view. */
const MAX_TITLE = 64;
const NO_BUTTON: MainButton = { visible: false, text: '', active: true };

/** A bot's mini app: a web page of the bot's developer, in a frame that can only exchange messages with this screen. */
export function TgWebAppScreen(props: ScreenProps<WebAppParams>) {
  const { params } = props.route;
  const account = useAccount(params.account);
  if (!account) return <Waiting />;
  // The key gives every mini app a state of its own.
  return <MiniApp key={JSON.stringify(params)} {...props} account={account} />;
}

const Waiting = () => (
  <View style={{ padding: 16 }}>
    <Hint>{t('tg_loading')}</Hint>
  </View>
);

type MiniAppProps = ScreenProps<WebAppParams> & { account: TgAccount };

function MiniApp(props: MiniAppProps) {
  useLocale();
  const { navigation } = props;
  const palette = useTheme();
  const { muted, panel } = palette;
  const url = useAddress(props);
  const origin = url === null ? null : webAppOrigin(url);
  const frame = useRef<MiniAppFrameHandle>(null);
  const exit = useRef<HTMLDivElement>(null);
  const wayOut = useId();
  const [mainButton, setMainButton] = useState(NO_BUTTON);
  const [backShown, setBackButton] = useState(false);
  const host = useHost(props, frame, setMainButton, setBackButton);
  const press = (event: string) => frame.current?.send(event, {});
  useScreenOptions({ right: backShown && <Button kind="link" compact title={t('back')} onPress={() => press('back_button_pressed')} /> });
  // The theme can change while the mini app is open, for example to dark in the evening.
  useEffect(() => frame.current?.send('theme_changed', { theme_params: webAppTheme(palette) }), [palette]);
  if (url === null) return <Waiting />;

  const onMessage = async ({ eventType, eventData }: WebAppMessage) => {
    for (const { event, data } of await handleBridgeEvent(eventType, eventData, host)) frame.current?.send(event, data);
  };
  return (
    <View style={{ flex: 1, backgroundColor: panel }}>
      <Text style={{ flex: 'none', padding: '8px 16px', fontSize: TYPE.small, color: muted }}>
        {t('tg_webapp_notice')} <span id={wayOut}>{t('tg_webapp_way_out')}</span>
      </Text>
      {origin ? (
        <MiniAppFrame
          ref={frame}
          url={url}
          origin={origin}
          exit={exit}
          describedBy={wayOut}
          onMessage={(message) => void onMessage(message).catch(() => {})}
          onFlood={navigation.goBack}
        />
      ) : (
        <View style={{ flex: 1, padding: 16 }}>
          <Hint>{t('tg_desktop_webapp_blocked')}</Hint>
        </View>
      )}
      {mainButton.visible && (
        <View style={{ flex: 'none', padding: '8px 12px 0' }}>
          <Button title={mainButton.text.slice(0, MAX_TITLE)} disabled={!mainButton.active} onPress={() => press('main_button_pressed')} />
        </View>
      )}
      <View style={{ flex: 'none', alignItems: 'center', padding: 6 }}>
        <Button ref={exit} kind="link" compact title={t('tg_webapp_close')} onPress={navigation.goBack} />
      </View>
    </View>
  );
}

/** Returns the address of the mini app; null until Telegram has sent it. */
function useAddress({ route, navigation, account }: MiniAppProps): string | null {
  const palette = useTheme();
  const [url, setUrl] = useState<string | null>(null);
  // After a crash of TDLib, the account object exists before it is signed in again. Until then the mini app stays as it is.
  const isReady = useStore(account.auth, ({ step }) => step === 'ready');
  useEffect(() => {
    if (!isReady) return;
    const { client } = account;
    let cancelled = false;
    let launch: string | undefined;
    const end = () => {
      if (launch) client.invoke({ '@type': 'closeWebApp', web_app_launch_id: launch }).catch(() => {});
    };
    const stop = client.onUpdate((update) => {
      // The mini app has sent its message, so it is no longer needed.
      if (update['@type'] === 'updateWebAppMessageSent' && update.web_app_launch_id === launch) navigation.goBack();
    });
    webAppAddress(client, route.params, palette).then(
      (opened) => {
        launch = opened.launch;
        if (!cancelled) setUrl(opened.url);
        else end();
      },
      (failure: unknown) => {
        if (cancelled) return;
        const text = errorText(failure);
        if (text) Alert.alert(text);
        navigation.goBack();
      },
    );
    return () => {
      cancelled = true;
      stop();
      end();
    };
  }, [account, isReady]);
  return url;
}

/** Returns the functions that the mini app can call. */
function useHost(
  { route, navigation, account }: MiniAppProps,
  frame: RefObject<MiniAppFrameHandle | null>,
  setMainButton: WebAppHost['setMainButton'],
  setBackButton: WebAppHost['setBackButton'],
): WebAppHost {
  const palette = useTheme();
  const { bot, buttonText = '' } = route.params;
  const [dialogs] = useState(() => new Dialogs());
  const isSending = useRef(false);
  const show = async <T,>(dialog: () => Promise<T>) => (frame.current?.mayAsk() ? dialogs.show(dialog) : null);
  const leave = (url: string) => void show(() => confirmAndOpen(url, (link) => openTelegramUrl(account, navigation, link)));
  return {
    openLink: leave,
    openTelegramLink: leave,
    close: navigation.goBack,
    async sendData(data) {
      // Each call sends a message in the user's name, and the first one closes the app.
      if (isSending.current) return;
      isSending.current = true;
      try {
        await account.client.invoke({ '@type': 'sendWebAppData', bot_user_id: bot, button_text: buttonText, data });
        navigation.goBack();
      } finally {
        isSending.current = false;
      }
    },
    popup: (popup) => show(() => askPopup(popup)),
    setMainButton,
    setBackButton,
    theme: () => webAppTheme(palette),
    viewport: () => ({ height: innerHeight - HEADER_AND_BUTTONS_PX, stable: true }),
  };
}
