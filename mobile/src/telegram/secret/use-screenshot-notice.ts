import { useEffect, useRef } from 'react';
import { addScreenshotListener, allowScreenCaptureAsync, preventScreenCaptureAsync } from '../../desktop/screen-capture';
import type { TgAccount } from '../../tg-core';
import { screenshotTaken } from './secret-chat';

const ignore = () => {};

/** While `active`, protects the chat from screenshots. If one is taken anyway, the other side is told. */
export function useScreenshotNotice({ client }: TgAccount, chatId: number, active: boolean, messageIds: () => number[]): void {
  const newest = useRef(messageIds);
  useEffect(() => {
    newest.current = messageIds;
  });
  useEffect(() => {
    if (!active) return;
    const tag = `tg-secret-${chatId}`;
    preventScreenCaptureAsync(tag).catch(ignore);
    const listener = addScreenshotListener(() => void screenshotTaken(client, chatId, newest.current()).catch(ignore));
    return () => {
      listener.remove();
      allowScreenCaptureAsync(tag).catch(ignore);
    };
  }, [client, chatId, active]);
}
