// The Telegram worker for `npm start`. It runs on the simulated TDLib, and friends write and answer by themselves.
import { startFriends } from './lively';
import { start } from './program';

startFriends();
start();
