export const SecretOpenScreen = () => null;
