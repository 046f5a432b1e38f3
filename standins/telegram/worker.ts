// The worker's program without Telegram, for tests: nothing happens in it that nobody asked for.
import { start } from './program';

start();
