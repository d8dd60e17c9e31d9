/** Starts the app. Each import runs one step, so the order matters. */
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
