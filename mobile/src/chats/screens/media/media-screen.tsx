export const MediaScreen = () => null;
