// Pushes come by Firebase on Android only.
const androidOnly = { platforms: { ios: null } };

export default {
  dependencies: {
    '@react-native-firebase/app': androidOnly,
    '@react-native-firebase/messaging': androidOnly,
  },
};
