/** Starts the app. Each step is a module loaded for its effect, and their order matters. */
import './boot-clock';
import './install-app-log';
import { installConsoleMirror } from './console-mirror';
import './crypto-polyfill';
import './relay-polyfills';
import './media-globals';
import './locale';
import './push-background';
import 'expo-router/entry';

installConsoleMirror();
