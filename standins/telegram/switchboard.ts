import { arrive } from './chats';
import { command } from './commands';
import { SWITCHBOARD } from './demo/people';
import { onSent } from './sending';
import { text } from './world';
import { make } from './records';

/** Makes the contact "Switchboard" run each message as a command, and answer with the result. */
export function connectSwitchboard(): void {
  onSent(async (client, chat, { content }) => {
    if (chat.record.id !== SWITCHBOARD || content['@type'] !== 'messageText') return;
    let told: string;
    try {
      told = await command(client, content.text.text);
    } catch (error) {
      told = error instanceof Error ? error.message : String(error);
    }
    if (!client.isClosed()) arrive(client, chat, make('messageText', { text: text(told.slice(0, 4000)) }));
  });
}
