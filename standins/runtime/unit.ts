// Replaces `electron` in unit tests, and is empty. A module gets what it needs from Electron as an argument, or its test mocks it.
export {};
