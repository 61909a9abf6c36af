#pragma once

namespace tarvel::client {

// Makes the stored objects of this library readable. Every program that uses it calls this before it reads an object.
void RegisterHttpObjects();

}  // namespace tarvel::client
