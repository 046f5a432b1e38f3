export const ForwardScreen = () => null;
