// The Telegram worker for tests. It runs on the simulated TDLib, and nothing happens unless a test asks for it.
import { start } from './program';

start();
