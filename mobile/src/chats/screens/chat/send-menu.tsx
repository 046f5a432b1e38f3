import { useState } from 'react';
import { t } from '../../../i18n';
import { MessageMenu } from '../../../ui/menus';
import { SchedulePicker } from './schedule-picker';

/** How to send a message. `sendAt` is in seconds since 1970. */
export interface SendChoice {
  silent?: true;
  sendAt?: number;
}

export interface SendMenuProps {
  visible: boolean;
  onClose: () => void;
  onSend: (choice: SendChoice) => void;
}

const HOUR_MS = 3_600_000;

/** Offers to send without sound or at a later time. */
export function SendMenu({ visible, onClose, onSend }: SendMenuProps) {
  /** The initial time of the open picker; null while it is closed. */
  const [picking, setPicking] = useState<Date | null>(null);
  const send = (choice: SendChoice) => {
    setPicking(null);
    onSend(choice);
  };
  return (
    <>
      <MessageMenu
        visible={visible}
        onClose={onClose}
        actions={[
          { title: t('send_silent'), icon: 'bell-off', onPress: () => send({ silent: true }) },
          { title: t('send_schedule'), icon: 'clock', onPress: () => setPicking(new Date(Date.now() + HOUR_MS)) },
        ]}
      />
      {picking && <SchedulePicker initial={picking} onPick={(sendAt) => send({ sendAt })} onCancel={() => setPicking(null)} />}
    </>
  );
}
