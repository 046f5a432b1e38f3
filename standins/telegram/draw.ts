// Draws the pictures of the demo account in advance, so that chats open without waiting for them.
import os from 'node:os';
import { accountWorld } from './demo';
import { bytesOf } from './media';

// Low priority: the app starts at the same time, and needs the processor more.
os.setPriority(os.constants.priority.PRIORITY_LOW);
for (const { source } of accountWorld('marcus', Math.floor(Date.now() / 1000)).files.values()) if ('width' in source) bytesOf(source);
