// Encrypts and decrypts the media of group calls, beside the page's own thread.
import 'livekit-client/e2ee-worker';
