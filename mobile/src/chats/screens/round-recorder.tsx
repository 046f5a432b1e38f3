export const RoundRecorderScreen = () => null;
