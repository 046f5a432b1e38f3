// The worker's program without Telegram, for people: friends write and answer by themselves.
import { enliven } from './lively';
import { start } from './program';

enliven();
start();
