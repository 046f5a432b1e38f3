// Draws the demo account's pictures ahead: the first look into a chat would have to wait for them.
import os from 'node:os';
import { accountWorld } from './demo';
import { bytesOf } from './media';

// The window that opens meanwhile needs the processor more.
os.setPriority(os.constants.priority.PRIORITY_LOW);
for (const { source } of accountWorld('marcus', Math.floor(Date.now() / 1000)).files.values()) if ('width' in source) bytesOf(source);
